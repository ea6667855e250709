import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const programNames = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];
const installPlaces = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
];

/** The machine's Chromium or Chrome; `CHROMIUM` names one that lies elsewhere. */
export function findChromium(): string | undefined {
  return [process.env.CHROMIUM ?? '', ...onPath(...programNames), ...installPlaces].find((path) => existsSync(path));
}

/** Debian's Chromium without windows, which opens a page for two thirds of the work. */
export function findHeadlessShell(): string | undefined {
  return process.env.CHROMIUM ? undefined : onPath('chromium-headless-shell').find((path) => existsSync(path));
}

function onPath(...names: string[]): string[] {
  return (process.env.PATH ?? '').split(delimiter).flatMap((dir) => names.map((name) => join(dir, name)));
}
