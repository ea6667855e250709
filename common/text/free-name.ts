import { withoutEnd } from './without-end.ts';

interface Numbering {
  /** Stands before the number. */
  mark?: string;
  /** A long name gives way to the number. */
  longest?: number;
}

/** The name itself, or with the first number from 2 on that is free: "notes-2". */
export function freeName(
  name: string,
  isTaken: (name: string) => boolean,
  { mark = '-', longest = Number.POSITIVE_INFINITY }: Numbering = {},
): string {
  let free = name;
  for (let number = 2; isTaken(free); number++) {
    const ending = `${mark}${number}`;
    free = withoutEnd(name.slice(0, longest - ending.length), /[-_ ]/) + ending;
  }
  return free;
}
