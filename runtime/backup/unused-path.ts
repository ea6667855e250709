import { freeName } from '../../common/text/free-name.ts';
import { isThere } from '../../machine/files/is-there.ts';

/** The path itself, or with the first number from 2 on under which nothing stands. */
export function unusedPath(path: string): string {
  return freeName(path, isThere);
}
