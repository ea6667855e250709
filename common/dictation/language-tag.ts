/** "de" or "en-US". */
export const languageCode = { max: 16, pattern: /^[a-z]{2,3}(?:[-_][a-z\d]{2,8})*$/i };

/** The setting as a language that a transcription takes, if it is one. */
export function languageTag(setting: string | undefined): string | undefined {
  return setting && setting.length <= languageCode.max && languageCode.pattern.test(setting) ? setting : undefined;
}
