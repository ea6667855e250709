export type RecordKind = 'audio' | 'video' | 'screen';
/** Devices of these kinds can be chosen. */
export type DeviceKind = Exclude<RecordKind, 'screen'>;
export type CameraFacing = 'front' | 'back' | 'any';
