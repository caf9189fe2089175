// What the add-on's functions take and give. docs/add-on.md of the project describes them.

/** A text such as "1002@user.example" (a user), "1002.0:3@user.example" (that user's device 3) or "C1@call". */
export type Jid = string;
/** An identifier as the engine hands it out. */
export type JidObject =
  | { type: 1; user: string; device: number; domainType?: 0 }
  | { type: 0; user: string; server: string; domainType?: 0 };
/** How functions take such an object. */
export interface DeviceReference {
  _jid: JidObject;
}
type Flag = 0 | 1;
/** 0 for success; see Status. */
type StatusCallback = (status: Status | number) => void;

// ---- numbers by name ----

/** States of a call. */
export enum CallState {
  None = 0,
  Calling = 1,
  PreacceptReceived = 2,
  ReceivedCall = 3,
  AcceptSent = 4,
  AcceptReceived = 5,
  CallActive = 6,
  CallActiveElseWhere = 7,
  ReceivedCallWithoutOffer = 8,
  Rejoining = 9,
  Link = 10,
  ConnectedLonely = 11,
  PreCalling = 12,
}

/** States of a participant. */
export enum ParticipantState {
  Invalid = 0,
  Connected = 1,
  Outgoing = 2,
  Receipt = 3,
  Rejected = 4,
  Terminated = 5,
  Timedout = 6,
  Creating = 7,
  Invisible = 8,
  Visible = 9,
  CancelOffer = 10,
  Invited = 11,
}

/** States of somebody's video. */
export enum VideoState {
  Disabled = 0,
  Enabled = 1,
  Paused = 2,
  UpgradeRequest = 3,
  UpgradeAccept = 4,
  UpgradeReject = 5,
  Stopped = 6,
  UpgradeRejectByTimeout = 7,
  UpgradeCancel = 8,
  UpgradeCancelByTimeout = 9,
  Error = 20,
}

/** What the list of calls shows. */
export enum CallLogResult {
  Invalid = 0,
  Canceled = 1,
  Missed = 2,
  Unavailable = 3,
  Rejected = 4,
  Connected = 5,
  AcceptedElsewhere = 6,
}

export enum DeviceType {
  Microphone = 0,
  Speaker = 1,
  Camera = 2,
}

/** What functions call back with; there are others. */
export enum Status {
  Success = 0,
  InvalidArgument = 70004,
  NotFound = 70006,
  NotPossibleNow = 70008,
  NotAllowed = 70013,
  LeftOut = 70020,
  Undefined = 670000,
  AlreadyStarted = 670001,
  AddrTooEarly = 670002,
  MessageIgnored = 670003,
  TooManyThreads = 670004,
  ThreadRegister = 670005,
  AudioCodecRegister = 670006,
  NotActive = 670007,
  NoMediaSent = 670008,
  NoMediaReceived = 670009,
  NotInitialized = 670010,
  Unknown = 670011,
  Srtp = 670012,
  NoElectedRelay = 670013,
  NoAudioStream = 670014,
  InvalidState = 670015,
  NoConference = 670016,
  CaptureActive = 670017,
  VideoNotEnabled = 670018,
  AudioAccessDenied = 670019,
  InvalidVideoState = 670020,
  UserInCall = 670021,
  UserNotInCall = 670022,
  CallFull = 670023,
  NoGroupCodec = 670024,
  GroupCallNotEnabled = 670025,
  SwitchingToVideo = 670026,
  PendingCallIdMismatch = 670027,
  NoGroupVideoUpgrade = 670028,
  AcceptCallIdMismatch = 670029,
  CannotHold = 670030,
  InviteOnHold = 670031,
  UpgradeOnHold = 670032,
  NoPeerCodec = 670033,
  ActiveElsewhere = 670034,
  NoAppDataStream = 670035,
  ResumeWhileInterrupted = 670036,
  AudioDeviceStale = 670037,
  UserNotInvited = 670038,
  MuteFailed = 670039,
  NotPermitted = 670040,
  UserNotRemovable = 670041,
  UserNotConnected = 670042,
}

/** Events; eventToStr() has a text for each. */
export enum EventId {
  Undefined = 0,
  CallOfferSent = 1,
  CallOfferReceived = 2,
  CallOfferAckReceived = 3,
  CallOfferNackReceived = 4,
  CallOfferReceiptReceived = 5,
  CallAcceptFailed = 6,
  CallAcceptSent = 7,
  CallAcceptReceived = 8,
  CallPreacceptReceived = 9,
  CallTerminateReceived = 10,
  CallRejectReceived = 11,
  CallOfferResent = 12,
  AudioStreamStarted = 13,
  P2pNegotiationSuccess = 14,
  RelayCreateSuccess = 15,
  CallStateChanged = 16,
  P2pNegotiationFailed = 17,
  MediaStreamError = 18,
  AudioInitError = 19,
  NoAudioSamplingRate = 20,
  CallOfferSendFailed = 21,
  ProcessingOfferFailed = 22,
  CallAcceptSendFailed = 23,
  ProcessingPreacceptFailed = 24,
  ProcessingAcceptFailed = 25,
  AboutToCreateSoundPort = 26,
  SoundPortCreateFailed = 27,
  CandidatesSendFailed = 28,
  P2pTransportCreateFailed = 29,
  P2pTransportMediaCreateFailed = 30,
  P2pTransportStartFailed = 31,
  P2pTransportRestartSuccess = 32,
  RelayInfoMissing = 33,
  GatheringHostCandidatesFailed = 34,
  MediaStreamStartError = 35,
  RelayLatencySendFailed = 36,
  RelayElectionSendFailed = 37,
  CallIsEnding = 38,
  CallCaptureBufferIsFilled = 39,
  CallCaptureFinished = 40,
  RxTimeout = 41,
  TxTimeout = 42,
  RxTrafficStarted = 43,
  RxTrafficStopped = 44,
  RtcpPacketReceived = 45,
  RtcpByeReceived = 46,
  RelayBindsFailed = 47,
  SoundPortCreated = 48,
  AudioDriverRestart = 49,
  Echo = 50,
  SelfVideoStateChanged = 51,
  PeerVideoStateChanged = 52,
  VideoPortCreated = 53,
  VideoPortCreateFailed = 54,
  VideoDecodeStarted = 55,
  VideoRenderStarted = 56,
  VideoCaptureStarted = 57,
  VideoPreviewFailed = 58,
  VideoPreviewReady = 59,
  VideoPreviewMinimized = 60,
  VideoStreamCreateError = 61,
  VideoRenderFormatChanged = 62,
  VideoCodecMismatch = 63,
  VideoDecodePaused = 64,
  VideoDecodeResumed = 65,
  VideoEncodeFatalError = 66,
  VideoDecodeFatalError = 67,
  BatteryLevelLow = 68,
  PeerBatteryLevelLow = 69,
  GroupInfoChanged = 70,
  FieldStatsReady = 71,
  CallWaitingStateChanged = 72,
  MuteStateChanged = 73,
  InterruptionStateChanged = 74,
  PeerTrafficChanged = 75,
  ProcessingAcceptReceiptFailed = 76,
  GroupParticipantLeft = 77,
  ChangeAudioRoute = 78,
  HandleAcceptAckFailed = 79,
  CallMissed = 80,
  SwitchedToCellular = 81,
  AutoSwitchedToNewCall = 82,
  CallRejectedDecryptionFailure = 83,
  PeerDisplayOrientationChanged = 84,
  HandleOfferAckFailed = 85,
  PendingCallAutoRejected = 86,
  FileDescriptorLeak = 87,
  RestartCamera = 88,
  AudioTestReplayFinished = 89,
  SyncDevices = 90,
  VideoCodecStateChanged = 91,
  CallFatal = 92,
  UpdateJoinableCallLog = 93,
  LobbyNackReceived = 94,
  PlayCallTone = 95,
  JoinablePollCritical = 96,
  LinkedGroupCallDowngraded = 97,
  UpdateVoipSettings = 98,
  CriticalError = 99,
  SpeakerStatusChanged = 100,
  LonelyStateTimeout = 101,
  MutedByParticipant = 102,
  LinkCreateAckReceived = 103,
  LinkCreateNackReceived = 104,
  HeartbeatNackReceived = 105,
  CallLinkStateChanged = 106,
  LobbyTimeout = 107,
  MuteRequestFailed = 108,
  LinkQueryNackReceived = 109,
  LinkJoinNackReceived = 110,
  CallGridRankingChanged = 111,
  HandleGroupCallBuffer = 112,
  RemoveUserNackReceived = 113,
  VideoRenderingStateChanged = 114,
  UserRemoved = 115,
  ScreenShare = 116,
  NetworkHealthStatusChanged = 117,
}

// ---- stanzas ----

type Bytes = number[];
/** To the engine. Bytes are plain lists: a Buffer counts as no data. */
export type IncomingStanza = [
  tag: string,
  attributes: { [name: string]: string | number | DeviceReference } | null,
  content: IncomingStanza[] | Bytes | null,
];
/** From the engine. */
export type OutgoingStanza = [
  tag: string,
  attributes: { [name: string]: string | JidObject } | undefined,
  content: OutgoingStanza[] | Bytes | undefined,
];

export interface IncomingMessage {
  /** Who has sent it: a device, or the group call. */
  peer_jid: Jid;
  payload: IncomingStanza;
  peer_platform?: string;
  peer_app_version?: string;
  /** When it was sent, in milliseconds since 1970: digits. */
  epoch_msec?: string;
  /** For how long it was on its way: digits. */
  elapsed_msec?: string;
  is_offline?: Flag;
}
export interface IncomingAck {
  /** The tag of the stanza that is answered. */
  type: string;
  /** The service's error code, or 0. */
  error: number;
  /** The target of that stanza. */
  peer_jid: Jid;
  ack: IncomingStanza;
}

// ---- the call ----

export interface CallLogInfo {
  tx_bytes: string;
  rx_bytes: string;
  result: CallLogResult;
  group_call_logs: { raw_jid: Jid; result: CallLogResult }[];
  group_call_log_count: number;
  video_enabled: Flag;
  call_duration: number;
  /** 0: this side called. */
  caller_status: Flag;
  initial_peer_raw_jid: Jid;
  initial_group_transaction_id: number;
}
export interface Participant {
  device_raw_jid: Jid;
  jid: { user: string; server: string };
  state: ParticipantState;
  order_id: number;
  is_self: Flag;
  is_muted: Flag;
  is_interrupted: Flag;
  is_backgrounded: Flag;
  video_render_started: Flag;
  video_decode_started: Flag;
  video_decode_paused: Flag;
  video_width: number;
  video_state: VideoState;
  video_height: number;
  /** Quarter turns. */
  video_orientation: number;
  is_audio_video_switch_enabled: Flag;
  is_audio_video_switch_supported: Flag;
  is_invited_by_self: Flag;
  is_call_offer_cancelled: Flag;
  rx_connecting: Flag;
  rx_timedout: Flag;
  rx_audio_packet_count: number;
}
/** Times are in milliseconds. */
export interface CallInfo {
  call_state: CallState;
  call_id: string;
  peer_raw_jid: Jid;
  initial_peer_raw_jid: Jid;
  creator_raw_jid: Jid;
  /** 0: this side called. */
  caller_status: Flag;
  call_active_time: { sec: number; msec: number };
  call_duration: number;
  call_ending: Flag;
  call_ended_by_me: number;
  call_result: number;
  call_setup_error_type: number;
  bytes_sent: number;
  bytes_received: number;
  video_enabled_at_call_start: Flag;
  video_enabled: Flag;
  video_capture_started: Flag;
  video_preview_started: Flag;
  self_camera_front_facing: Flag;
  video_codec: number;
  aec_mode: number;
  is_group_call: Flag;
  enable_group_call: Flag;
  is_group_call_created_on_server: Flag;
  initial_group_transaction_id: number;
  participant_count: number;
  participants: Participant[];
  can_invite_new_participant: Flag;
  can_switch_audio_video: Flag;
  call_waiting_info: {
    type: number;
    call_id: string;
    peer_count: number;
    peer_raw_jids: Jid[];
    video_enabled: Flag;
    is_caller: Flag;
    duration: number;
    is_ended_by_self: Flag;
    call_log_info: CallLogInfo;
  };
}

// ---- events ----

interface EventPayloads {
  [EventId.CallOfferNackReceived]: { errors: { code: number; error_raw_jid: Jid }[] };
  [EventId.CallStateChanged]: { call_state: CallState; call_id: string };
  [EventId.CallIsEnding]: { call_id: string; call_log_info: CallLogInfo; user_rating_interval: number };
  [EventId.SelfVideoStateChanged]: VideoState;
  [EventId.PeerVideoStateChanged]: VideoState;
  [EventId.FieldStatsReady]: {
    data_type: number;
    is_last_field_stats_report: Flag;
    call_ended_stats: { [column: string]: number | string };
  };
  [EventId.CallMissed]: {
    call_id: string;
    peer_user_jid: { user: string; server: string };
    peer_platform: number;
    peer_app_version: string;
    is_video_call: Flag;
    call_wakeup_source: number;
    time_elapsed_since_call_offer: string;
    group_info: {
      transaction_id: number;
      count: number;
      participants: { jid: { user: string; server: string }; state: ParticipantState }[];
    };
    abtest_bucket: string;
  };
  [EventId.AutoSwitchedToNewCall]: { old_call_id: string; current_call_id: string };
  [EventId.CallRejectedDecryptionFailure]: {
    call_id: string;
    peer_raw_jid: Jid;
    peer_device_jid: JidObject;
    registration: Bytes;
    retry_count: number;
  };
  [EventId.SyncDevices]: { users: { user_raw_jid: Jid; phash: string }[] };
}
type EventAndPayload =
  | { [Id in keyof EventPayloads]: [id: Id, payload: EventPayloads[Id]] }[keyof EventPayloads]
  | [id: Exclude<EventId, keyof EventPayloads>, payload: null];
/** An event, its payload, and the call as it is now. */
export type CallEvent = [...event: EventAndPayload, info: CallInfo | null];

export interface Device {
  name: string;
  /** What selectAudio() and selectCamera() take. */
  uid: string;
  connected: boolean;
  deviceType: DeviceType;
  isDefault: Flag;
  isSelected: Flag;
}

// ---- functions: start and end ----

// A callback that takes less than it is given needs a form of its own, since the payload depends on the event.
export function registerEventCallback(callback: (...event: CallEvent) => void): void;
export function registerEventCallback(callback: (...event: EventAndPayload) => void): void;
export function registerEventCallback(callback: (id: EventId) => void): void;
export function registerSignalingXmppCallback(
  callback: (callId: string, target: Jid, stanza: OutgoingStanza) => void,
): void;
export function registerLoggingCallback(callback: (level: number, text: string) => void): void;
export function setLogPath(path: string): void;
export function init(
  device: Jid,
  unused?: undefined,
  audioVideoSwitch?: boolean,
  statefulEnumeration?: boolean,
  virtualVideoDriver?: boolean,
): void;
export function updateAudioVideoSwitch(isOn: boolean): void;
export function refresh(): void;
export function cleanup(): void;

// ---- functions: calls ----

/** `devices` has a list for each user, the main device first. */
export function startCall(
  users: Jid[],
  devices: Jid[][],
  callId: string,
  withVideo: boolean,
  privacyToken: Uint8Array,
  callback?: StatusCallback,
): void;
export function acceptCall(unused: undefined | null | boolean, cameraOn: boolean, callback?: StatusCallback): void;
export function rejectCall(callback?: StatusCallback): void;
export function rejectCallWithoutCallCtx(
  callId: string,
  isGroup: boolean,
  device: Jid,
  creator: Jid,
  reason: '' | 'enc' | 'busy' | 'uncallable' | 'unavailable' | 'tos',
  retryCount: number,
  registration: number,
  callback?: StatusCallback,
): void;
export function end(tellOthers: boolean, callback?: StatusCallback): void;
export function end(tellOthers: boolean, callId: string, callback?: StatusCallback): void;
export function inviteToGroupCallMD(user: Jid, devices: Jid[], callback?: StatusCallback): void;
export function resendOfferOnDecryptionFailureMD(
  device: DeviceReference,
  callId: string,
  callback?: StatusCallback,
): void;
export function resendEncRekeyRetry(
  device: { peerDeviceRawJid: Jid; retryCount: number },
  callback?: StatusCallback,
): void;
export function notifyDeviceIdentityChangedOrDeletedMD(
  device: DeviceReference,
  isDeleted: boolean,
  callback?: StatusCallback,
): void;

// ---- functions: during a call ----

export function mute(isMuted: boolean, callback?: StatusCallback): void;
export function videoRequestUpgrade(callback?: StatusCallback): void;
export function videoCancelUpgrade(reason: number, callback?: StatusCallback): void;
export function videoAcceptUpgrade(
  unused: undefined | null | boolean,
  cameraOn: boolean,
  callback?: StatusCallback,
): void;
export function videoRejectUpgrade(reason: number, callback?: StatusCallback): void;
export function videoTurnCameraOn(callback?: StatusCallback): void;
export function videoTurnCameraOff(callback?: StatusCallback): void;
export function videoStreamPause(callback?: StatusCallback): void;
export function videoStreamResume(callback?: StatusCallback): void;
/** 1 cellular, 2 Wi-Fi, 3 neither; `mtu` in bytes. */
export function updateNetworkMedium(medium: 1 | 2 | 3, mtu: number, callback?: StatusCallback): void;
export function setScreenSize(width: number, height: number, callback?: StatusCallback): void;

// ---- functions: questions ----

export function getCallInfo(): CallInfo;
export function eventToStr(id?: EventId | number): string;
export function debugGetStatisticString(): string;

// ---- functions: stanzas that came in ----

/** `callerIsStranger`: 0 is a contact of the user's, any other number is NOT one. */
export function handleIncomingSignalingOffer(
  message: IncomingMessage,
  callerIsStranger: number,
  wakeupSource: number,
  callback?: StatusCallback,
): void;
export function handleIncomingSignalingMsg(message: IncomingMessage, callback?: StatusCallback): void;
export function handleIncomingSignalingReceipt(
  receipt: Pick<IncomingMessage, 'peer_jid' | 'payload'>,
  callback?: StatusCallback,
): void;
export function handleIncomingSignalingAck(ack: IncomingAck, callback?: StatusCallback): void;
export function getNumParticipantsFromCallOffer(message: IncomingMessage, callback: (count: number) => void): void;

// ---- functions: pictures ----

export function registerVideoPreviewBuffer(data: Uint8Array, header: Uint8Array): void;
export function registerVideoBuffer(user: Jid, data: Uint8Array, header: Uint8Array): void;
export function cleanupVideoBuffer(): void;
export function registerSelfAudioBuffer(data: Uint8Array, header: Uint8Array): void;
export function cleanupAudioBuffer(): void;

// ---- functions: devices ----

/** Doesn't call back when there is no device at all. */
export function getAVDevices(callback: (devices: Device[]) => void): void;
export function selectDevice(): void;
/** Without a callback, nothing is selected; the next one is alike. */
export function selectAudio(microphone: string, speaker: string, callback: (isChosen: Flag) => void): void;
export function selectCamera(camera: string, callback: (isChosen: Flag) => void): void;
/** `change` is 0 when the device came, 1 when it went, and 2 when it is another now or the default one. */
export function registerAVDeviceChangedCallback(
  callback: (type: DeviceType, change: 0 | 1 | 2, uid: string) => void,
): void;
/** The numbers of the problems are in docs/add-on.md. `when` is 0 opening, 1 running, 2 choosing, 3 closing. */
export function registerAVDeviceStatusChangedCallback(
  callback: (type: DeviceType, problem: number, uid: string, when: 0 | 1 | 2 | 3) => void,
): void;
export function startScreenSharing(): void;
export function stopScreenSharing(): void;
export function getScreenSharingSources(): void;
