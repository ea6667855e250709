import { mebibyte } from '../../../common/sizes.ts';

/** For bytes that are in memory already. */
export const maxPutBytes = 100 * mebibyte;
/** For a file that is copied from its path piece by piece. */
export const maxPathBytes = 4096 * mebibyte;
/** For one that comes from somebody else's PC before anybody wants it. */
export const maxUnasked = 100 * mebibyte;

/** Who opens a file that lies on another PC: the person here, or a colleague who gets it from here. */
export type OpenedBy = 'person' | 'colleague';
