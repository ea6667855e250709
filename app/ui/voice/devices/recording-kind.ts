export type RecordingKind = 'audio' | 'video' | 'screen';
/** Devices of these kinds can be chosen. */
export type DeviceKind = Exclude<RecordingKind, 'screen'>;
export type CameraFacing = 'front' | 'back' | 'any';
