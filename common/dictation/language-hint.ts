/** "de" of "de-AT". */
export function languageCode(tag: string | undefined): string | undefined {
  return /^[a-z]{2,3}(?=[-_]|$)/i.exec(tag?.trim() ?? '')?.[0].toLowerCase();
}

/** English on a PC of another language is most often a default that nobody chose, and would mislead the transcriber. */
export function languageHint(asked: string | undefined, systemLocale: string | undefined): string | undefined {
  const code = languageCode(asked);
  return code === 'en' && (languageCode(systemLocale) ?? 'en') !== 'en' ? undefined : code;
}
