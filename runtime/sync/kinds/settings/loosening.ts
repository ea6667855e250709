/** Shared settings that keep money and words in, with what each is once it no longer does. */
const loose: Record<string, unknown> = {
  'routing.allowPaidFallback': true,
  'voice.realtime': 'auto',
  'library.publish': true,
  'feedback.includeDiagnostics': true,
};

export function isLoosening(setting: string, value: unknown): boolean {
  // The library is open unless it was closed.
  return setting in loose && (value === loose[setting] || (setting === 'library.publish' && value === null));
}
