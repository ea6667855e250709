import { readdir, readFile } from 'node:fs/promises';

/** Texts that stand in a process's environment, each from the name of a variable on. */
export type Marks = readonly [string, ...string[]];

/** The processes that were started with all these texts in their environment. Only Linux tells. */
export async function processesWith(marks: Marks): Promise<number[]> {
  const names = (await readdir('/proc').catch(() => [])).filter((name) => /^\d+$/.test(name));
  const found: number[] = [];
  for (const name of names) {
    // Those of other accounts cannot be read.
    const variables = await readFile(`/proc/${name}/environ`, 'utf8').catch(() => '');
    if (variables && marks.every((mark) => `\0${variables}`.includes(`\0${mark}`))) found.push(Number(name));
  }
  return found;
}
