import { mebibyte } from '../../../common/sizes.ts';

/** A request over `/rpc`, and a frame over `/ws`. */
export const maxRequestBytes = 6 * mebibyte;

/** A reader further behind than this is cut off rather than buffered for. */
export const maxUnsentBytes = 8 * mebibyte;
