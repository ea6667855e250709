import type { InputCommand } from '../../../common/browser/input-commands.ts';
import type { ShownSite } from '../../../common/browser/shown-site.ts';
import { errorText, throwBadRequest } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { type PageMove, pageMoves } from '../../../common/records/live-view.ts';
import { isWebTabId } from '../../../common/records/side-tabs.ts';
import { webUrl } from '../../../common/web-address.ts';

export interface ViewSize {
  width: number;
  height: number;
}

export type Navigation = { url: string } | { action: PageMove } | { dialog: 'accept' | 'dismiss' };

const methods: unknown[] = ['Input.dispatchMouseEvent', 'Input.dispatchKeyEvent', 'Input.insertText'];
const mostCommands = 8;
const longestParams = 8192;

export function readTab({ tab }: JsonObject): string {
  return isWebTabId(tab) ? tab : refuse('tab');
}

/** The only site that whoever asks may see and use; nothing for the owner. */
export function readSite({ site }: JsonObject): ShownSite {
  return site === undefined || typeof site === 'string' ? site : refuse('site');
}

export function readView({ view }: JsonObject): ViewSize | undefined {
  if (view === undefined || view === null) return undefined;
  const isSide = (side: unknown) => Number.isInteger(side) && Number(side) >= 200 && Number(side) <= 4096;
  const isView = isPlainObject(view) && Object.keys(view).length === 2 && isSide(view.width) && isSide(view.height);
  return isView ? (view as unknown as ViewSize) : refuse('view');
}

export function readCommands({ commands }: JsonObject): InputCommand[] {
  if (!Array.isArray(commands) || commands.length < 1 || commands.length > mostCommands) refuse('commands');
  for (const command of commands) {
    if (!isPlainObject(command)) refuse('command');
    const { method, params } = command;
    if (!methods.includes(method)) refuse('method');
    if (!isPlainObject(params) || JSON.stringify(params).length > longestParams) refuse('params');
  }
  return commands;
}

export function readNavigation({ url, action, dialog }: JsonObject): Navigation {
  const given = [url, action, dialog].filter((one) => one !== undefined && one !== null);
  if (given.length !== 1) refuse('url, action or dialog');
  if (dialog) return dialog === 'accept' || dialog === 'dismiss' ? { dialog } : refuse('dialog');
  if (action) return { action: pageMoves.find((known) => known === action) ?? refuse('action') };
  if (typeof url !== 'string') refuse('url');
  try {
    return { url: new URL(webUrl(url)).href };
  } catch (error) {
    throwBadRequest(error instanceof TypeError ? 'Use an HTTP or HTTPS address.' : errorText(error));
  }
}

function refuse(what: string): never {
  throwBadRequest(`Invalid side view request (${what}).`);
}
