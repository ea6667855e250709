import { styleValue } from '../../boot/theme.ts';

const names =
  'bg surface fg muted border accent accent-fg success warning danger radius font mono space c1 c2 c3 c4 c5 c6'.split(
    ' ',
  );

/** The colours and measures that a mini-app is handed, by the names of their style variables. */
export function miniAppThemeTokens(): Record<string, string> {
  const tokens = names.map((name) => [`--ot-${name}`, styleValue(`--ot-${name}`)]);
  return Object.fromEntries(tokens.filter(([, value]) => value));
}
