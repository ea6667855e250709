export const routeProblemTexts = {
  'read-only': 'Its file changed what only the app sets (kind, source or fields); that change was ignored.',
  invalid: 'Its file has an entry without a usable name; the app kept its own and saved the edit as a rejected copy.',
  'too-large': 'Its file was too large to read; the app wrote it again and kept the old one as a rejected copy.',
  'not-text': 'Its file was not plain text; the app wrote it again and kept the old one as a rejected copy.',
  unreadable: 'Its file could not be read; the app wrote it again.',
};

export type RouteProblem = keyof typeof routeProblemTexts;
