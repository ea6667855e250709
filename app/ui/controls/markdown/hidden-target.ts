import { attempt } from '../../../../common/attempt.ts';

/**
 * Where a link really leads, when its label names another place: "bank.example" that leads elsewhere gets the true
 * host written beside it.
 */
export function hiddenTarget(label: string, target: string): string | undefined {
  const url = attempt(() => new URL(target));
  const isWeb = url?.protocol.startsWith('http');
  const place = (isWeb ? url?.hostname : url?.protocol === 'mailto:' ? url.pathname : undefined) ?? target;
  if (/\p{Cf}/u.test(label) || url?.username) return place;
  const plain = (name: string) => name.toLowerCase().replace(/^www\./, '');
  // Of an address only the host counts: the name of a file may follow it.
  const words = label.normalize('NFKC').slice(0, 2000).split(/\s+/);
  const named = words.flatMap((word) => /[\p{L}\p{N}.@_+-]*[\p{L}\p{N}]\.\p{L}{2,}/u.exec(word)?.[0] ?? []);
  const isTrue = (name: string) =>
    isWeb ? plain(name) === plain(place) : place.toLowerCase().includes(name.toLowerCase());
  return named.every(isTrue) ? undefined : place;
}
