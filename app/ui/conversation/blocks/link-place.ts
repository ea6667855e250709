import { attempt } from '../../../../common/attempt.ts';

/** Where a web or mail address really leads; nothing for any other text. */
export function linkPlace(address = ''): string | undefined {
  if (!/^(?:https?:\/\/|mailto:)/i.test(address.trim())) return undefined;
  const url = attempt(() => new URL(address));
  return url && (url.host || url.pathname);
}
