'use strict';

// A sound server for the tests alone, without a sound card. What is played to a "room" is what its microphone hears.

const { execFileSync, spawn } = require('node:child_process');
const { once } = require('node:events');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { setTimeout: pause } = require('node:timers/promises');

const RATE = 16000;  // of what is played and recorded here
const LONGEST_START = 3000;
const SAMPLES = ['--raw', '--format=s16le', `--rate=${RATE}`, '--channels=1'];

class SoundServer {
  /** Whoever gets this environment uses it. */
  constructor() {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'sound-server-'));
    this.environment = { XDG_RUNTIME_DIR: folder, HOME: folder, PULSE_SERVER: `unix:${folder}/pulse/native` };
    // Sanitizers are loaded into hosts, not into other programs.
    this.env = { ...process.env, ...this.environment, LD_PRELOAD: '' };
    process.on('exit', () => {
      this.process?.kill('SIGKILL');
      fs.rmSync(folder, { recursive: true, force: true });
    });
  }

  /** With these modules; the last one of each kind of device isn't the default one, but the first. */
  async start(...modules) {
    const all = ['module-native-protocol-unix', ...modules];
    this.process = spawn('pulseaudio', ['-n', '--daemonize=no', '--use-pid-file=no', '--exit-idle-time=-1',
      '--log-level=error', ...all.flatMap((module) => ['-L', module])], { env: this.env, stdio: 'ignore' });
    for (let tries = 0; tries < 500; tries++) {
      try {
        return this.control('info');
      } catch {
        await pause(20);
      }
    }
    throw new Error('the sound server does not start');
  }

  /** Tells it something, and returns the answer. */
  control(...words) {
    return execFileSync('pactl', words, { env: this.env, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }).trim();
  }

  end() {
    this.process.kill('SIGCONT');
    this.process.kill();
  }

  /** It says and does nothing for a while. */
  async standStill(msec) {
    this.process.kill('SIGSTOP');
    await pause(msec);
    this.process.kill('SIGCONT');
  }

  /** Plays samples; call `kill()` of the result for silence. */
  play(device, samples) {
    const player = spawn('pacat', ['-d', device, ...SAMPLES], { env: this.env, stdio: ['pipe', 'ignore', 'ignore'] });
    player.stdin.on('error', () => {});  // when it ends earlier
    player.stdin.end(Buffer.from(samples.buffer, samples.byteOffset, samples.byteLength));
    return player;
  }

  /** What that speaker plays for so long. */
  async record(speaker, msec) {
    const recorder = spawn('parec', ['-d', `${speaker}.monitor`, '--latency-msec=20', ...SAMPLES],
      { env: this.env, stdio: ['ignore', 'pipe', 'ignore'] });
    const chunks = [];
    recorder.stdout.on('data', (data) => chunks.push(data));
    const begins = once(recorder.stdout, 'data');  // on a busy computer that takes longer than some recordings
    await Promise.race([begins, pause(LONGEST_START, null, { ref: false })]);
    await pause(msec);
    recorder.kill();
    const bytes = Buffer.concat(chunks);
    return new Int16Array(bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + (bytes.length & ~1)));
  }
}

module.exports = { RATE, SoundServer };
