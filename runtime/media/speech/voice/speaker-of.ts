/** A local voice is a number. The name of a provider's voice means the first speaker. */
export function speakerOf(voice = ''): string {
  return /^\d{1,2}$/.test(voice) ? voice : '0';
}
