/** Every value is part of the contract with the phone and the relay. Characters are UTF-16 code units. */
export const REMOTE_LIMITS = {
  wsMaxFrameBytes: 1_048_576,
  heartbeatIntervalMs: 25_000,
  idleTimeoutMs: 60_000,
  pongTimeoutMs: 10_000,
  reconnectBaseDelayMs: 1000,
  reconnectMaxDelayMs: 30_000,
  desktopReplacedReconnectDelayMs: 300_000,
  desktopReplacedGiveUpWindowMs: 1_800_000,

  envelopePlaintextMaxBytes: 768_000,
  relayCiphertextMaxChars: 1_024_022, // the largest envelope, sealed and encoded
  envelopeMaxClockSkewMs: 300_000,
  replaySessionRetentionMs: 660_000, // twice the skew and a minute: whatever is forgotten is stale
  replayMaxSessionsPerPeer: 1024,

  rpcIdMaxChars: 64,
  rpcDefaultTimeoutMs: 15_000,
  rpcMaxInFlightPerDevice: 8,
  deviceNameMaxChars: 100,
  appVersionMaxChars: 64,
  idMaxChars: 200,

  missionTextMaxChars: 20_000,
  missionSendMaxAttachments: 10,
  messagesDefaultLimit: 50,
  messagesMaxLimit: 100,
  snapshotMaxMissions: 200,
  snapshotMaxPanes: 100,
  snapshotDebounceMs: 500,

  paneSendMaxChars: 4000,
  scrollbackMaxChars: 20_000,
  paneOutputThrottleMs: 250,
  paneOutputChunkMaxChars: 16_000,
  paneMaxSubscriptionsPerDevice: 4,

  uploadMaxBytes: 10_485_760,
  uploadChunkMaxBytes: 262_144,
  uploadMaxChunks: 4096,
  uploadNameMaxChars: 200,
} as const;
