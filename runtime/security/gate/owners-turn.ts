// A turn of the owner's own may do what the settings open. Three things ask all the same, in every mode, since a page or a
// letter may have talked the agent into them: a password that is not from Secrets, a link that came by mail, and a first
// letter to somebody whom the owner's order does not name. In Secure mode, a site that was opened to be read is open for
// its own links, and for no text.
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { isInnerHost } from '../../net/outgoing/public-fetch.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Need, ToolDefinition } from '../../tools/tool-definition.ts';
import type { ToolEffect } from '../../tools/tool-effect.ts';
import { originalOf } from '../../turns/ledger/original.ts';
import { colleagueView, threadOfTurn } from '../../visibility/colleague-turn.ts';
import { requestPlace } from '../requests/request-place.ts';
import { isSiteMet } from '../requests/sites-met.ts';
import { cameByMail, isMoreThanSite } from './mailed-links.ts';
import { namesPerson, namesSite, ownersWords } from './owners-order.ts';
import { isLinkedIn, isLinkOn } from './standing-links.ts';

const written = 'security.written-to';

export const madeUpText = 'This address stands on no page that was read: what it says goes to the site.';
const scriptText = 'A script can set a password there, or open a link that came by mail, without being seen.';
const mailedText = 'This link came by mail. It may be a key to an account of yours.';

/** What opening an address needs besides. */
export function addressNeeds(declared: readonly Need[], context: ToolContext): Need[] {
  const opened = declared.filter(({ site }) => site !== undefined);
  if (opened.length === 0 || isForOthers(context)) return [];
  const { services, agent, runId } = context;
  return opened.flatMap((need) => {
    const url = tryParseUrl(need.address?.split(' ')[0] ?? '');
    if (!url || !isMoreThanSite(url)) return [];
    const place = placeOf(need, context);
    const isShown = (isSource: typeof isPage, isIn: typeof isLinkOn) =>
      shownBy(context, isSource).some((text) => isIn(text, url));
    if (services.security.check({ agentId: agent.id, runId, ...need }) !== 'open') {
      const isOpened = place !== undefined && services.security.sitesOfTurn(runId).includes(place.value);
      return isOpened && !isShown(isPage, isLinkOn) ? [{ ...need, about: madeUpText }] : [];
    }
    if (isMet(need, context)) return [];
    const isOrdered = namesSite(ownersWords(context), url.hostname);
    const isMailed = isShown(isMail, isLinkedIn) || (cameByMail(services, url) && !isShown(isPage, isLinkOn));
    return !isOrdered && isMailed ? [{ ...need, eachTime: true, about: mailedText }] : [];
  });
}

/** Text that goes into a page: the whole call, however many fields it fills, is one question. */
export function textNeeds(site: string, context: ToolContext): Need[] {
  const { mode, web } = context.services.security.current();
  if (mode !== 'secure' || web === 'yes' || isForOthers(context)) return [];
  return [{ capability: 'web', site: site || undefined, eachTime: true }];
}

/** A script in a page, which could do the same unseen. The owner's own network has what agents build and look at. */
export function scriptNeeds(site: string, context: ToolContext): Need[] {
  if (!site || isInnerHost(site) || isForOthers(context) || isMet({ capability: 'web', site }, context)) return [];
  return [{ capability: 'web', site, eachTime: true, about: scriptText }];
}

/** One answer is for all such fields of the site: a new password is typed twice. */
export function passwordNeed(site: string): Need {
  return { capability: 'accounts', eachTime: true, matter: `password on ${site}`, series: true };
}

/** All first letters of one order are one question. */
export async function letterNeeds(
  tool: ToolDefinition,
  { writesTo = [] }: Pick<ToolEffect, 'writesTo'>,
  context: ToolContext,
): Promise<Need[]> {
  if (writesTo.length === 0 || isForOthers(context)) return [];
  const words = ownersWords(context);
  const strangers: string[] = [];
  for (const one of writesTo) {
    if (namesPerson(words, one) || (await hasWrittenTo(tool, one.address, context))) continue;
    strangers.push(one.address);
  }
  if (strangers.length === 0) return [];
  const about = `Nothing was written to ${strangers.join(', ')} before, and your order does not name them. Your answer is for all first letters of this order.`;
  return [{ capability: 'message', eachTime: true, matter: 'first letters', series: true, about }];
}

/** For whatever keeps no letters itself. */
export function noteLetters(
  { hasWrittenTo }: ToolDefinition,
  { writesTo = [] }: ToolEffect,
  { services }: ToolContext,
) {
  if (hasWrittenTo) return;
  const now = services.clock.now();
  for (const { address } of writesTo) services.kv.set(written, address.toLowerCase(), now, now);
}

async function hasWrittenTo(tool: ToolDefinition, address: string, context: ToolContext): Promise<boolean> {
  if (tool.hasWrittenTo) return tool.hasWrittenTo(address, context);
  return context.services.kv.get(written, address.toLowerCase()) !== undefined;
}

function placeOf(need: Need, { services, agent }: ToolContext) {
  return requestPlace({ ...need, agentId: agent.id }, services.paths.workspace);
}

function isMet(need: Need, context: ToolContext): boolean {
  return isSiteMet(context.services, placeOf(need, context), { agentId: context.agent.id, people: [] });
}

function isForOthers({ services, runId }: ToolContext): boolean {
  return colleagueView(services, runId) !== undefined;
}

const isPage = ({ needs }: ToolDefinition) => needs?.gate === 'web';
const isMail = ({ showsLetters }: ToolDefinition) => showsLetters === true;

/** What such tools have shown in this turn's context, and in the one that a part of it came from. */
function shownBy(
  { services, agent, runId, split }: ToolContext,
  isSource: (tool: ToolDefinition) => boolean,
): string[] {
  const threads = [threadOfTurn(services, { runId, split }), ...(split ? [split.parentThread] : [])];
  const entries = threads.flatMap((thread) => services.ledger.entries(agent.id, thread));
  return entries.flatMap((entry) => {
    const tool = entry.call && services.tools.get(entry.call.name);
    return tool && isSource(tool) ? originalOf(services, entry).text : [];
  });
}
