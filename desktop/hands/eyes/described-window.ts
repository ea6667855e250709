import type { Box } from '../../../common/desktop/hands.ts';
import type { Accessibility, Ref } from './accessibility.ts';
import { readBasics, readPlace } from './read-element.ts';
import { settled } from './read-tree.ts';
import { role, state } from './roles.ts';

export interface Described {
  /** The window, and the menus that its program has open. */
  roots: Ref[];
  /** Its program has others that look the same from here, which are among the roots. */
  isOneOf?: true;
  /** From where the program takes its window to be, to where that is. */
  offset: [x: number, y: number];
}

const opened: ReadonlySet<number> = new Set([role.window, role.popupMenu]);
/** A program may count its frame or its shadow in. */
const nearPixels = 60;

interface Wanted {
  pid: number;
  title: string;
  place: Box;
  outline: Box;
  isFront: boolean;
}

/** The window of the screen's server as its program describes it; nothing when it describes none. */
export async function describedWindow(
  a11y: Accessibility,
  { pid, title, place, outline, isFront }: Wanted,
): Promise<Described | undefined> {
  const programs = await settled(await a11y.programs(), async (ref) => ({ ref, pid: await a11y.pidOf(ref) }));
  const own = programs.filter((program) => program.pid === pid);
  const windows = (await settled(own, ({ ref }) => a11y.children(ref))).flat();
  const known = await settled(windows, async (ref) => {
    const [basics, name, rect] = await Promise.all([
      readBasics(a11y, ref),
      a11y.property(ref, 'Accessible', 'Name'),
      readPlace(a11y, ref),
    ]);
    return { ref, basics, name: String(name ?? ''), rect };
  });
  const scored = known
    .filter(({ basics, name }) => name || !opened.has(basics.role))
    .map((window) => ({ ...window, score: likeness(window, title, place) }))
    .sort((one, other) => other.score - one.score);
  // Two letters that are being written may be called the same, and lie in the same place.
  let alike = scored.filter(({ score }) => score === scored[0]?.score);
  for (const isMeant of [
    ({ basics }: (typeof scored)[number]) => basics.has(state.showing),
    ({ basics }: (typeof scored)[number]) => basics.has(state.active) === isFront,
    ({ rect }: (typeof scored)[number]) => rect?.every((value, at) => value === place[at]),
  ]) {
    const left = alike.filter(isMeant);
    if (left.length > 0) alike = left;
  }
  const [best] = alike;
  if (!best) return undefined;
  const menus = known.filter(
    ({ ref, basics, name }) => ref !== best.ref && !name && opened.has(basics.role) && basics.has(state.showing),
  );
  return {
    roots: [...alike, ...menus].map(({ ref }) => ref),
    offset: offsetOf(best.rect, place, outline),
    ...(alike.length > 1 && { isOneOf: true }),
  };
}

/** GTK 4 takes each window to be in the corner of the screen, and GTK 3 counts the frame of one there twice. */
function offsetOf([x, y, width, height]: Box = [0, 0, 0, 0], place: Box, outline: Box): [x: number, y: number] {
  const meant = [outline, place].find((real) => real[2] === width && real[3] === height);
  if (meant) return [meant[0] - x, meant[1] - y];
  const isWithin = x === 0 && y === 0 && (place[0] > 0 || place[1] > nearPixels);
  return isWithin ? [place[0], place[1]] : [0, 0];
}

function likeness({ name, rect }: { name: string; rect?: Box }, title: string, place: Box): number {
  const named = name === title ? 4 : name && title.includes(name) ? 2 : 0;
  const isNear = rect?.every((value, at) => Math.abs(value - (place[at] ?? 0)) < nearPixels);
  return named + (isNear ? 1 : 0);
}
