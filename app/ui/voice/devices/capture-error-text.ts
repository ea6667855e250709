const noAccess = 'Access was not allowed.';
const noDevice = 'No suitable device found.';
const texts = new Map([
  ['NotAllowedError', noAccess],
  ['SecurityError', noAccess],
  ['NotFoundError', noDevice],
  ['OverconstrainedError', noDevice],
  ['NotReadableError', 'The device is in use by another app.'],
]);

/** The device that was asked for is not there any more. */
export function isDeviceGone(error: unknown): boolean {
  return error instanceof Error && texts.get(error.name) === noDevice;
}

/** Why a microphone, a camera or a screen could not be recorded. */
export function captureErrorText(error: unknown): string {
  const { name, message } = error instanceof Error ? error : { name: '', message: '' };
  return texts.get(name) ?? (message || 'Recording is not available.');
}
