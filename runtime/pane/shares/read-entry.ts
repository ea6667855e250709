import { attempt } from '../../../common/attempt.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { asObject, asText, isPlainObject } from '../../../common/json.ts';
import { maxTabIdLength } from '../../../common/methods/tabs.ts';
import type { StoredTab } from '../../../common/records/side-tabs.ts';
import { webUrl } from '../../../common/web-address.ts';

const maxEntry = 4000;

/** A tab that a page or another PC sent. */
export function readEntry(entry: unknown): StoredTab {
  if (!isPlainObject(entry) || !isTabId(entry.id) || JSON.stringify(entry).length > maxEntry) refuse();
  const { id, panel, url, ...others } = entry;
  if (panel !== undefined && (typeof panel !== 'string' || !id)) refuse();
  // A website of another PC may have no address that can be told.
  const hasNone = url === undefined || (panel === 'remote' && url === '');
  const address = hasNone ? url : attempt(() => new URL(webUrl(asText(url))).href);
  if (!hasNone && !address) throwBadRequest('A website tab needs an http(s) address.', { param: 'entry.url' });
  return { ...others, id, ...(panel !== undefined && { panel }), ...(address !== undefined && { url: address }) };
}

export function isTabId(value: unknown): value is string {
  return typeof value === 'string' && value.length <= maxTabIdLength && !/\p{Cc}/u.test(value);
}

/** The PC that each person gets it on. */
export function readPcs(given: unknown): Record<string, string> {
  const named = Object.entries(asObject(given));
  return Object.fromEntries(named.flatMap(([person, pc]) => (typeof pc === 'string' ? [[person, pc]] : [])));
}

function refuse(): never {
  throwBadRequest('entry must be a tab.', { param: 'entry' });
}
