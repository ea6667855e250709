import { mebibyte } from '../../../common/sizes.ts';

/** A reader further behind than this is cut off rather than buffered for. */
export const maxUnsentBytes = 8 * mebibyte;
