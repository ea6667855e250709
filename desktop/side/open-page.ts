import type { SideAnswer } from '../../common/browser/side-answer.ts';
import type { SideRequest } from '../../common/browser/side-request.ts';
import { told, toldLines } from '../../common/browser/told-text.ts';
import { errorText } from '../../common/errors.ts';
import { asText } from '../../common/json.ts';
import { GLOBAL_SPACE } from '../../common/records/side-tabs.ts';
import { webUrl } from '../../common/web-address.ts';
import { urlHost } from '../../common/web-hosts.ts';
import type { WebTab } from '../platform/web-tabs.ts';
import { personText } from './acting/hand.ts';
import { shownNow } from './agent-memory.ts';
import { ClosedSiteError, OpenTab } from './guard/open-tab.ts';
import { readAnew } from './read-page.ts';
import { dialogError, signInText } from './reading/dialog-error.ts';
import { SideError } from './session/side-error.ts';
import type { SideTab } from './session/side-tab.ts';
import type { SideWork } from './side-work.ts';
import { tabFacts } from './tab-facts.ts';
import { comeToRest, waitUntilLoaded } from './wait-until-loaded.ts';
import { untilAnswered } from './waits/until-answered.ts';

const loadMs = 15_000;
const stillLoading = told`The page is still loading.`;

/** Opens an address for an agent, in a tab of its own, in its preview, or in the tab where it is. */
export async function openPage(asked: SideRequest, work: SideWork): Promise<SideAnswer> {
  const url = addressOf(asked.url);
  const { web } = asked;
  // The agent was let through to this address.
  const request = web ? { ...asked, web: { ...web, hosts: [...(web.hosts ?? []), urlHost(url)] } } : asked;
  const passes: (() => void)[] = [];
  const prepare = async (tab: SideTab) => {
    await tab.cdp.ready();
    await guardTab(tab, request, work);
    passes.push(work.guard.pass(tab, url));
    work.guard.takeHeld(tab);
    tab.usedAt = tab.othersAt = Date.now();
    tab.domReady = false;
  };
  try {
    const here = request.newTab === false ? await tabToLeave(request, work) : undefined;
    const tab = await (here ? openHere(here, url, prepare, work) : openTab(url, prepare, request, work));
    const isLoaded = await waitUntilLoaded(tab, loadMs);
    const signIn = signInText(tab);
    if (signIn) return { ok: false, tab: tab.id, error: signIn };
    const arrived = await OpenTab.enter(tab, request, work.memory);
    const asks = dialogError(arrived);
    const failure = work.guard.takeHeld(tab) || (asks && arrived.failure(asks.message));
    work.memory.noteTold(request, shownNow(tab));
    if (failure) return { ok: false, ...tabFacts(arrived), error: failure };
    await comeToRest(tab);
    const read = await readAnew(await OpenTab.enter(tab, request, work.memory), request, work);
    work.memory.noteTold(request, shownNow(tab));
    return { ...read, text: toldLines([!isLoaded && stillLoading, read.text]) };
  } finally {
    for (const release of passes) release();
  }
}

/** Keeps the tab on the sites that are open to the agent, where the request names them. */
export async function guardTab(tab: SideTab, { web }: SideRequest, { guard }: SideWork): Promise<void> {
  await guard.set(tab, web).catch(() => {
    throw new SideError('Secure mode could not watch where this tab goes, so nothing ran there – try again.');
  });
}

type Prepare = (tab: SideTab) => Promise<void>;

async function openTab(url: string, prepare: Prepare, request: SideRequest, { tabs }: SideWork): Promise<SideTab> {
  const { agent, space = GLOBAL_SPACE, chat, show = false, newTab = false } = request;
  const { id, name, part } = agent;
  const opened = await tabs.inWindow
    .open({
      url,
      space,
      show,
      keep: newTab,
      by: { id, name, ...(chat && { chatId: chat }) },
      part,
      before: (id: string, web: WebTab) => prepare(tabs.sessionOf(id, web)),
    })
    .catch((error: unknown) => {
      throw new SideError(errorText(error) || 'The page could not be opened.');
    });
  return tabs.choose({ ...request, tab: opened });
}

/**
 * The tab whose page makes room for another one. Where the agent names none, it takes no page that is closed to it from the
 * person, and opens a tab instead.
 */
async function tabToLeave(request: SideRequest, { tabs, memory }: SideWork): Promise<OpenTab | undefined> {
  const chosen = tabs.choose(request);
  if (chosen.personActive()) throw new SideError(personText, { personActive: true });
  try {
    OpenTab.requireSite(chosen, request, memory);
    const tab = await tabs.chooseToLeave(request);
    await tab.cdp.ready();
    return await OpenTab.enter(tab, request, memory);
  } catch (error) {
    if (request.tab === undefined && error instanceof ClosedSiteError) return undefined;
    throw error;
  }
}

async function openHere({ tab }: OpenTab, url: string, prepare: Prepare, { guard }: SideWork): Promise<SideTab> {
  await prepare(tab);
  const answer = await untilAnswered(tab, tab.cdp.send('Page.navigate', { url }));
  const failure = asText(answer?.errorText);
  if (failure) throw new SideError(guard.takeHeld(tab) || `The page could not be loaded (${failure}).`);
  return tab;
}

function addressOf(typed = ''): string {
  try {
    return new URL(webUrl(typed)).href;
  } catch (error) {
    throw new SideError(error instanceof TypeError ? 'Use an HTTP or HTTPS address.' : errorText(error));
  }
}
