import { attempt } from '../../common/attempt.ts';
import { asObjects, asText, type JsonObject } from '../../common/json.ts';
import { remoteTabId, type StoredTab, type TabSpace, tabSpace } from '../../common/records/side-tabs.ts';
import { isSensitiveName } from '../../common/redaction/sensitive-names.ts';
import { maxAddressLength, percentDecoded } from '../../common/web-address.ts';
import { checkSharedTab, entryHere, isWebTab, localTabId, tabForPcs } from './shared-form.ts';

const signInWord =
  /(^|[/_.-])((reset|verif|confirm|magic|invit|log-?in|sign-?in|sign-?up|activat|passw|oauth|callback|unsubscribe|one-?time)[a-z-]*|auth|sso|otp|mfa|2fa|tokens?|jwt)($|[/_.-])/i;
const tokenSegment = /\/(eyJ[\w-]{8,}\.[\w-]{8,}|(?=[\w-]*\d)[\w-]{64,})($|[/.])/;

/**
 * A page's space in the place of the stored one. This PC's web tabs stay until they are closed by name, with their
 * full addresses; one that the page still lists comes back. Another PC's copy (`revive: false`) brings none back, and
 * what it could not be told of stays.
 */
export function mergeSideTabs(
  local: readonly StoredTab[],
  incoming: JsonObject,
  pc: string,
  closed: ReadonlySet<string>,
  { revive = true } = {},
): TabSpace {
  const stored = new Map(local.map((tab) => [tab.id, tab]));

  function taken(tab: JsonObject): StoredTab | undefined {
    // A stored tab that is too large to travel is not lost by being sent back.
    if (!checkSharedTab(tab)) return stored.get(asText(tab.id));
    if (tab.panel !== 'remote' || tab.device !== pc) return entryHere(tab, pc);
    const id = asText(tab.tab);
    const url = !revive || closed.has(tab.id) ? undefined : cleanAddress(asText(tab.url));
    return stored.get(id) ?? (url ? { id, url } : undefined);
  }

  const listed = asObjects(incoming.tabs).flatMap((tab) => taken(tab) ?? []);
  const merged = new Map<string, StoredTab>();
  const kept = local.filter((tab) => isWebTab(tab) || (!revive && !checkSharedTab(tabForPcs(tab, pc))));
  for (const tab of [...listed, ...kept]) if (!merged.has(tab.id)) merged.set(tab.id, tab);
  return tabSpace([...merged.values()], localTabId(asText(incoming.shown), pc));
}

export function dropClosedWebTabs(space: TabSpace, pc: string, closed: ReadonlySet<string>): TabSpace {
  const open = space.tabs.filter((tab) => !(isWebTab(tab) && closed.has(remoteTabId(pc, tab.id))));
  return open.length === space.tabs.length ? space : tabSpace(open, space.shown);
}

/** A web address without what could sign somebody in; nothing for any other text. */
function cleanAddress(address: string): string | undefined {
  const url = attempt(() => new URL(address));
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;
  const path = percentDecoded(url.pathname);
  if (signInWord.test(path) || tokenSegment.test(path)) return `${url.origin}/`;
  const rest = url.search + url.hash;
  const names = [...new URLSearchParams(rest.replace(/[?#]/g, '&')).keys()];
  const clean = url.origin + url.pathname + (names.some((name) => isSensitiveName(name, 'address')) ? '' : rest);
  return clean.length > maxAddressLength ? undefined : clean;
}
