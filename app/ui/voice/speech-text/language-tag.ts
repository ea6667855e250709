/** The setting as a language that a transcription takes, if it is one. */
export function languageTag(setting: string | undefined): string | undefined {
  return setting && setting.length <= 16 && /^[a-z]{2,3}(?:[-_][a-z\d]{2,8})*$/i.test(setting) ? setting : undefined;
}
