import { attempt } from '../../../../common/attempt.ts';
import { asText, tryParseJson } from '../../../../common/json.ts';
import { kvEntries } from './idb-kv.ts';
import { localKeys, readLocalJson } from './local-store.ts';
import { typedPrefix } from './storage-owner.ts';
import { unsentText } from './stranded.ts';
import { unwrittenValues } from './write-ahead.ts';

/** All that was written in this browser and that no PC has yet: lines, drafts and answers. */
export async function waitingTexts(): Promise<string[]> {
  const stored = ['chat:', 'draft:'].map(async (prefix) => {
    const entries = await kvEntries(prefix).catch(() => []);
    return [...entries.map(([, record]) => record), ...unwrittenValues(prefix)].map(unsentText);
  });
  const answers = localKeys('ot.draft.').map((key) => asText(readLocalJson(key)));
  const typed = Object.entries(attempt(() => ({ ...sessionStorage })) ?? {})
    .filter(([key]) => key.startsWith(typedPrefix))
    .map(([, record]) => unsentText(tryParseJson(record)));
  return [...new Set([...(await Promise.all(stored)).flat(), ...answers, ...typed])].filter(Boolean);
}
