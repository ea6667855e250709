import type { Avatar } from '../records/agent.ts';
import { avatarColorCount, avatarColorIndex, isAvatarColor, nameInitials } from './avatars.ts';

interface AvatarEntry {
  id: string;
  name: string;
  createdAt?: number;
  avatar?: Avatar;
}

export interface ShownInitials {
  text: string;
  color: number;
}

/** Two avatars with one first letter and one colour are far worse than any two of one colour. */
const sameLetterWeight = 1000;

/** Letters and colours that tell initials avatars apart. The older entry keeps what it has. */
export function spreadAvatars(entries: readonly AvatarEntry[]): Map<string, ShownInitials> {
  const shown = new Map<string, ShownInitials>();
  const colors = new ColorUse();
  const usedTexts = new Set<string>();
  const usedPairs = new Set<string>();

  for (const { id, name, avatar } of entries.toSorted(byAge)) {
    if (avatar && avatar.kind !== 'initials') {
      if (avatar.kind === 'emoji' && isAvatarColor(avatar.color)) colors.count(avatar.color);
      continue;
    }
    const letters = [...(avatar?.value.trim() || nameInitials(name))].slice(0, 2);
    const [first = ''] = letters;
    const stored = avatar?.color;
    const chosenByHand = isAvatarColor(stored) && stored !== avatarColorIndex(id);
    const color = chosenByHand ? stored : colors.leastUsed(avatarColorIndex(id), first);

    let text = letters.join('');
    const plain = text.toLowerCase();
    if ((letters.length === 1 && usedTexts.has(plain)) || usedPairs.has(`${color}${plain}`)) {
      text = alternatives(first, name).find((other) => !usedTexts.has(other.toLowerCase())) ?? text;
    }
    usedTexts.add(text.toLowerCase());
    usedPairs.add(`${color}${text.toLowerCase()}`);
    colors.count(color, first);
    shown.set(id, { text, color });
  }
  return shown;
}

function byAge(a: AvatarEntry, b: AvatarEntry): number {
  return (a.createdAt ?? 0) - (b.createdAt ?? 0) || (a.id < b.id ? -1 : 1);
}

/** "Mara" gives "Ma", "Mr". */
function alternatives(first: string, name: string): string[] {
  const rest = [...name.trim().toLowerCase()].slice(1).filter((character) => /[\p{L}\p{N}]/u.test(character));
  return [...new Set(rest)].map((second) => first + second);
}

class ColorUse {
  readonly #counts = new Map<string, number>();

  count(color: number, letter?: string): void {
    for (const key of letter ? [`${color}`, `${color}${letter.toLowerCase()}`] : [`${color}`]) {
      this.#counts.set(key, this.#of(key) + 1);
    }
  }

  /** On a tie the colour nearest after `start` wins. */
  leastUsed(start: number, letter: string): number {
    const cost = (color: number) =>
      this.#of(`${color}${letter.toLowerCase()}`) * sameLetterWeight + this.#of(`${color}`);
    const inTurn = Array.from({ length: avatarColorCount }, (_, step) => (start + step) % avatarColorCount);
    return inTurn.reduce((best, color) => (cost(color) < cost(best) ? color : best));
  }

  #of(key: string): number {
    return this.#counts.get(key) ?? 0;
  }
}
