/** "German" for "de"; a code that has no name stands for itself. */
export function languageName(code: string | undefined): string {
  if (!code) return 'English';
  try {
    return new Intl.DisplayNames('en', { type: 'language' }).of(code.replaceAll('_', '-')) ?? code;
  } catch {
    return code;
  }
}
