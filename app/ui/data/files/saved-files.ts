import { signal } from '@preact/signals';

/** Counts the files that this page has written on the PC, for lists that hear of no edit by hand. */
export const savedFileCount = signal(0);
