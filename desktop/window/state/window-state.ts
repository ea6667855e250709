import { join } from 'node:path';
import type { EachField } from '../../../common/columns.ts';
import { asObject } from '../../../common/json.ts';
import { type Theme, themes } from '../../../common/settings/choices.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { Rectangle } from '../../platform/shell.ts';

export interface WindowState {
  /** Its place when it is not maximized. */
  bounds?: Rectangle;
  maximized: boolean;
  theme?: Theme;
  /** The person knows that closing the window ends the app on this desktop. */
  knowsClosingQuits?: boolean;
}

const tooFar = 1_000_000;

export function readWindowState(dataDir: string): WindowState {
  const { bounds, maximized, theme, knowsClosingQuits } = asObject(readJsonFile(fileIn(dataDir)));
  return {
    bounds: readBounds(bounds),
    maximized: maximized === true,
    theme: themes.find((known) => known === theme),
    knowsClosingQuits: knowsClosingQuits === true || undefined,
  } satisfies EachField<WindowState>;
}

export function writeWindowState(dataDir: string, state: WindowState): void {
  writeFileAtomic(fileIn(dataDir), `${JSON.stringify(state)}\n`);
}

const fileIn = (dataDir: string) => join(dataDir, 'window-state.json');

function readBounds(value: unknown): Rectangle | undefined {
  const { x, y, width, height } = asObject(value);
  const isPlace = [x, y, width, height].every((side) => Number.isFinite(side) && Math.abs(Number(side)) < tooFar);
  if (!isPlace || Number(width) <= 0 || Number(height) <= 0) return undefined;
  const [left = 0, top = 0, wide = 0, high = 0] = [x, y, width, height].map((side) => Math.round(Number(side)));
  return { x: left, y: top, width: wide, height: high };
}
