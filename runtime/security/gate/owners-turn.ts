// A turn of the owner's own may do what the settings open. Three things ask all the same, in every mode, since a page or a
// letter may have talked the agent into them: a password that is not from Secrets, a link that came by mail, and a first
// letter to somebody whom the owner's order does not name (`first-letters.ts`). In Secure mode, a site that was opened to be
// read is open for its own links, and for no text.
import { withWebScheme } from '../../../common/web-address.ts';
import { domainAllowed, hostAndPort, normalizeHost, tryParseUrl } from '../../../common/web-hosts.ts';
import { isInnerHost } from '../../net/outgoing/public-fetch.ts';
import type { Services } from '../../services.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Need, ToolDefinition } from '../../tools/tool-definition.ts';
import { originalOf } from '../../turns/ledger/original.ts';
import type { Entry, EntryCall } from '../../turns/ledger/read-entry.ts';
import { colleagueView, threadOfTurn } from '../../visibility/colleague-turn.ts';
import { requestPlace } from '../requests/request-place.ts';
import { isAddressMet, isSiteMet } from '../requests/sites-met.ts';
import {
  addressesIn,
  cameByMail,
  isLinkedIn,
  isLinkOn,
  isMoreThanSite,
  knowsMailedLinks,
  linksIn,
  mayShowLetters,
} from './known-links.ts';
import { OwnersOrder } from './owners-order.ts';

export const madeUpText = 'This address stands on no page that was read: what it says goes to the site.';
const besideText = 'What is written beside the address goes to the site, too.';
const scriptText = 'A script can set a password there, or open a link that came by mail, without being seen.';
const mailedText = 'This link came by mail. It may be a key to an account of yours.';

type OfTurn = Pick<ToolContext, 'runId' | 'conversationId' | 'taskId' | 'split'> & {
  services: Pick<
    Services,
    | 'paths'
    | 'db'
    | 'kv'
    | 'numbers'
    | 'security'
    | 'secrets'
    | 'files'
    | 'agents'
    | 'runs'
    | 'chats'
    | 'tasks'
    | 'ledger'
    | 'tools'
    | 'people'
  >;
  agent: Pick<ToolContext['agent'], 'id'>;
};

/** What opening an address needs besides. */
export function addressNeeds<Opening extends Need>(declared: readonly Opening[], context: OfTurn): Opening[] {
  if (isForOthers(context)) return [];
  const { services, agent, runId } = context;
  return declared.flatMap((need) => {
    const [address = '', ...beside] = need.address?.split(' ') ?? [];
    if (beside.length > 0 && asksForText(services)) return [{ ...need, eachTime: true, about: besideText }];
    // A browser takes it without its scheme, too.
    const url = need.site === undefined ? undefined : tryParseUrl(withWebScheme(address));
    if (!url) return [];
    const isMore = isMoreThanSite(url);
    if (services.security.check({ agentId: agent.id, runId, ...need }) !== 'open') {
      const isOpened = isMore && services.security.sitesOfTurn(runId).includes(placeOf(need, context)?.value ?? '');
      return isOpened && !isFound(url, context) ? [{ ...need, about: madeUpText }] : [];
    }
    if (isMore && addressesIn(url).some((one) => isMailed(one, context)))
      return [{ ...need, eachTime: true, about: mailedText }];
    const mayTell = asksForText(services) && !isInnerHost(url.hostname) && (isMore || !isChosen(url, context));
    return mayTell && !isFound(url, context) ? [{ ...need, eachTime: true, about: madeUpText }] : [];
  });
}

/**
 * What any agent's command needs besides "commands", be it run by our shell or by a coding agent. Codex brings its own only where
 * commands ask, or where they leave its sandbox.
 */
export function needsOfCommand(command: string, context: OfTurn): Need[] {
  return needsOfLinks(command, context);
}

/** It opens whatever address it names. */
function needsOfLinks(command: string, context: OfTurn): Need[] {
  if (isForOthers(context) || !knowsMailedLinks(context.services)) return [];
  const isKey = linksIn(command).some((url) => isMoreThanSite(url) && isMailed(url, context));
  return isKey ? [{ capability: 'commands', eachTime: true, about: mailedText }] : [];
}

function isMailed(url: URL, context: OfTurn): boolean {
  return (
    !isMet({ capability: 'web', site: url.hostname }, context) &&
    !OwnersOrder.of(context).namesSite(url.hostname) &&
    (callsOf(context, isLetter).some(({ entry }) => isLinkedIn(originalOf(context.services, entry).text, url)) ||
      (cameByMail(context.services, url) && !isOnPage(url, context)))
  );
}

/** The very site, and none below it or at another port, whose name the agent may have made up. */
function isChosen(url: URL, { services }: OfTurn): boolean {
  return (services.security.current().webDomains ?? []).map(normalizeHost).includes(hostAndPort(url));
}

/** The agent has not made it up: the owner has named or allowed it, or it came to the agent before that one wrote it. */
function isFound(url: URL, context: OfTurn): boolean {
  const { services, agent } = context;
  return (
    OwnersOrder.of(context).namesLink(url) ||
    isAddressMet(services, url, agent.id) ||
    isOnPage(url, context, (call, tool) => isPage(call, tool) || isLetter(call, tool))
  );
}

/** What the agent itself has written before comes back on many a page. A refusal names the address, too. */
function isOnPage(url: URL, context: OfTurn, isSource = isPage): boolean {
  const isWritten = ({ args }: EntryCall) => isLinkOn(JSON.stringify({ ...args, url: undefined }), url);
  const [first] = callsOf(
    context,
    (call, tool, entry) =>
      isWritten(call) ||
      (call.ok === true && isSource(call, tool) && isLinkOn(originalOf(context.services, entry).text, url)),
  );
  return first !== undefined && !isWritten(first.call);
}

/** Text that goes into a page: the whole call, however many fields it fills, is one question. */
export function textNeeds(site: string, context: ToolContext): Need[] {
  if (!asksForText(context.services) || isForOthers(context)) return [];
  return [{ capability: 'web', site: site || undefined, eachTime: true }];
}

/** A yes to a site is for reading it. */
function asksForText({ security }: Pick<Services, 'security'>): boolean {
  const { mode, web } = security.current();
  return mode === 'secure' && web !== 'yes';
}

/** A script in a page, which could do the same unseen. The owner's own network has what agents build and look at. */
export function scriptNeeds(site: string, context: ToolContext): Need[] {
  if (!site || isInnerHost(site) || isForOthers(context) || isMet({ capability: 'web', site }, context)) return [];
  return [{ capability: 'web', site, eachTime: true, about: scriptText }];
}

/** One answer is for all such fields of the site: a new password is typed twice. */
export function passwordNeed(site: string): Need {
  return { capability: 'accounts', eachTime: true, matter: `password on ${site}` };
}

function placeOf(need: Need, { services, agent }: OfTurn) {
  return requestPlace({ ...need, agentId: agent.id }, services.paths.workspace);
}

/** By an answer of the owner, or by their settings. */
function isMet(need: Need, context: OfTurn): boolean {
  const { webDomains = [] } = context.services.security.current();
  if (domainAllowed(webDomains, need.site ?? '')) return true;
  return isSiteMet(context.services, placeOf(need, context), { agentId: context.agent.id, people: [] });
}

function isForOthers({ services, runId }: OfTurn): boolean {
  return colleagueView(services, runId) !== undefined;
}

/** A coding agent says itself which of its own tools show pages. */
const isPage = ({ shows }: EntryCall, tool?: ToolDefinition) =>
  tool ? tool.needs.gate === 'web' : shows === 'outside';
const isLetter = ({ args }: EntryCall, tool?: ToolDefinition) => tool !== undefined && mayShowLetters(tool, args);

/** Such calls in the context that a part of a turn came from, and in its own, as they were made. */
function callsOf(
  { services, agent, runId, split }: OfTurn,
  isMeant: (call: EntryCall, tool: ToolDefinition | undefined, entry: Entry) => boolean,
) {
  const threads = [...(split ? [split.parentThread] : []), threadOfTurn(services, { runId, split })];
  const entries = threads.flatMap((thread) => services.ledger.entries(agent.id, thread));
  return entries.flatMap((entry) => {
    const { call } = entry;
    return call && isMeant(call, services.tools.get(call.name), entry) ? { entry, call } : [];
  });
}
