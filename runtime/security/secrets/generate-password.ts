import { randomInt } from 'node:crypto';
import { clamp } from '../../../common/clamp.ts';

// Without I, O, l, 0 and 1, which a reader takes for each other.
const plainClasses = ['ABCDEFGHJKLMNPQRSTUVWXYZ', 'abcdefghijkmnopqrstuvwxyz', '23456789'];
const symbolClass = '!#$%&*+-=?@_~';

/** 12 to 64 characters, with at least one of each class. */
export function generatePassword(length = 20, symbols = true): string {
  const classes = symbols ? [...plainClasses, symbolClass] : plainClasses;
  const draw = (from: string) => from.charAt(randomInt(from.length));
  const wanted = clamp(Math.trunc(length) || 0, 12, 64);
  const password = Array.from({ length: wanted - classes.length }, () => draw(classes.join('')));
  for (const members of classes) password.splice(randomInt(password.length + 1), 0, draw(members));
  return password.join('');
}
