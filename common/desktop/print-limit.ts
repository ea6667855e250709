import { mebibyte } from '../sizes.ts';

/** The longest page that is printed, with its pictures inside. In UTF-8 it must stay below what one answer holds. */
export const maxPrintChars = 20 * mebibyte;
