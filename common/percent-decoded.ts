import { attempt } from './attempt.ts';

/** Without its percent escapes; as it was where they are broken. */
export function percentDecoded(text: string): string {
  return attempt(() => decodeURIComponent(text)) ?? text;
}
