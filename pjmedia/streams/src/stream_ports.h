#pragma once

/// What the ports of streams tell those who know ports only: the conference bridge and the video ports.

struct pjmedia_port;

/// Fill the port's questions. Its owner is the stream.
void stream_port_fill_questions(pjmedia_port* port);
void vid_stream_port_fill_questions(pjmedia_port* port);
