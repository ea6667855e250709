export interface Block {
  pcm: Uint8Array;
  ms: number;
  level: number;
  quiet: boolean;
}

const longPauseMs = 1200;
const keptPauseMs = 300;

/** The place after the blocks that make up at least `ms` from `start` on. */
export function reach(blocks: readonly Block[], start: number, ms: number): number {
  let end = start;
  for (let passed = 0; end < blocks.length && passed < ms; end++) passed += blocks[end]?.ms ?? 0;
  return end;
}

export function lengthOf(blocks: readonly Block[]): number {
  return blocks.reduce((sum, { ms }) => sum + ms, 0);
}

/** Of a long pause only both ends stay. */
export function shortenPauses(blocks: readonly Block[]): Block[] {
  const kept: Block[] = [];
  for (let start = 0; start < blocks.length; ) {
    const isQuiet = blocks[start]?.quiet;
    let end = start + 1;
    while (end < blocks.length && blocks[end]?.quiet === isQuiet) end++;
    const run = blocks.slice(start, end);
    start = end;
    if (!isQuiet || lengthOf(run) <= longPauseMs) kept.push(...run);
    else {
      const head = run.slice(0, reach(run, 0, keptPauseMs));
      const rest = run.slice(head.length).reverse();
      kept.push(...head, ...rest.slice(0, reach(rest, 0, keptPauseMs)).reverse());
    }
  }
  return kept;
}
