import { ledInsideText } from '../../../common/browser/held-site.ts';
import type { SideAnswer } from '../../../common/browser/side-answer.ts';
import type { SideAction, SideRequest } from '../../../common/browser/side-request.ts';
import { errorData } from '../../../common/error-data.ts';
import { OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { isPlainObject } from '../../../common/json.ts';
import { GLOBAL_SPACE } from '../../../common/records/side-tabs.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import { cameFromInside, leadsInside } from '../../net/outgoing/public-fetch.ts';
import { contextChatId } from '../../tools/chat-context.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { checkTabRights } from './check-tab-rights.ts';
import { openSites } from './open-sites.ts';
import { passSite } from './pass-site.ts';

const notOpen = "The person's browser is not open here (it lives in the app window on this PC).";

/** An answer that is none but for the steps that were done, or the wait that was in vain, is an answer all the same. */
type Lenient = 'steps' | 'wait';

export type WindowRequest = Omit<SideRequest, 'agent' | 'web' | 'chat' | 'stays'>;

/** Without a tab, these are about what the person looks at. All others go on where the agent is. */
const looks: readonly SideAction[] = [
  'tabs',
  'open',
  'snapshot',
  'find',
  'screenshot',
  'text',
  'texts',
  'console',
  'network',
];

/**
 * What one call of a tool asks of the websites in the app's window. In Secure mode the person is asked before the agent
 * sees a site that is not open to it.
 */
export class WindowLine {
  /** Sites that the person has let this call see. */
  readonly #passed: string[] = [];
  /** Where this call began: the person may turn to another tab at any time. */
  #tab?: string;

  constructor(private readonly context: ToolContext) {}

  async ask(request: WindowRequest, lenient?: Lenient): Promise<SideAnswer> {
    const answer = await this.#send(request);
    const { closedSite, done } = answer;
    if (closedSite === undefined || done !== undefined || this.#passed.includes(closedSite)) {
      return checked(answer, lenient);
    }
    const shown = answer.closedFrame
      ? `what ${closedSite} shows as a part of another page`
      : `the tab in which you have ${closedSite} open`;
    // The person opened this site, not the agent.
    await passSite(this.context, closedSite, shown);
    this.#passed.push(closedSite);
    return checked(await this.#send(request), lenient);
  }

  async #send(request: WindowRequest): Promise<SideAnswer> {
    const { services, agent, signal, split } = this.context;
    const { sideBrowser } = services.host;
    if (!sideBrowser) throwUnavailable(notOpen);
    const chat = contextChatId(this.context);
    const web = openSites(this.context);
    const from = {
      agent: { id: agent.id, name: agent.name, ...(split && { part: split.splitId }) },
      ...(chat && { chat }),
      ...(web && { web: { ...web, hosts: [...web.hosts, ...this.#passed] } }),
    };
    // A call that has ended still has to say so there.
    if (!request.wait?.cancel) signal.throwIfAborted();
    const answer = await sideBrowser({ ...request, ...this.#inHand(request), ...from }).catch((error: unknown) => {
      if (errorData(error).code === 'unavailable') throwUnavailable(notOpen);
      throw error;
    });
    if (!isPlainObject(answer)) throw new OstrelError('internal', "The person's browser gave no answer.");
    const given = answer as unknown as SideAnswer;
    if (given.tab) {
      this.#tab = given.tab;
      services.personBrowser.noteInHand(this.context, request.space ?? GLOBAL_SPACE, given.tab);
    }
    if (colleagueView(services, this.context.runId)) await refuseInner(given);
    return given;
  }

  #inHand({ action, tab, space = GLOBAL_SPACE, forStep, wait }: WindowRequest): Pick<SideRequest, 'tab' | 'stays'> {
    if (tab !== undefined || wait?.cancel) return {};
    const { context } = this;
    const isLook = looks.includes(action) && !forStep;
    const inHand = this.#tab ?? (isLook ? undefined : context.services.personBrowser.tabInHand(context, space));
    if (inHand === undefined) return {};
    checkTabRights(context, inHand, space);
    return { tab: inHand, stays: true };
  }
}

/** No public name leads others than the owner into the owner's network. */
async function refuseInner({ url, server }: SideAnswer): Promise<void> {
  const site = urlHost(url ?? '');
  if (!url || !site || !(server ? cameFromInside(url, server) : await leadsInside(site))) return;
  throw new OstrelError('forbidden', ledInsideText(site));
}

function checked(answer: SideAnswer, lenient?: Lenient): SideAnswer {
  const { ok, personActive, done, error, tab } = answer;
  // Without a tab, nothing was waited for.
  const hasWaited = tab !== undefined && !personActive;
  if (ok || (lenient === 'wait' && hasWaited) || (lenient === 'steps' && done !== undefined)) return answer;
  const text = firstChars(error ?? '', 400) || "The person's browser could not do this.";
  throw new OstrelError(personActive ? 'conflict' : 'unavailable', text);
}
