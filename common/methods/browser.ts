import type { LiveInput } from '../browser/live-input.ts';
import { is } from '../fields/is.ts';
import type {
  AgentBrowserEntry,
  AgentBrowserFrame,
  AgentBrowserState,
  PageMove,
  PulledView,
} from '../records/live-view.ts';
import { method, type Ok, reading, repeatable } from './method.ts';

const agentId = is.id;

export const stamp = is.integer(0, Number.MAX_SAFE_INTEGER);
export const pulling = {
  after: is.record({ state: stamp.maybe(), frame: stamp.maybe() }).maybe(),
  maxBytes: is.integer(16_384, 4_194_304).maybe(),
  waitMs: is.integer(1000, 20_000).maybe(),
};
export const partOfFrame = { at: stamp, index: is.integer(0, 1000) };

/** The page from which a person uses the browser, by a word that it chose for itself: only one types at a time. */
const seat = is.id.maybe();

/** The agents' own browsers, watched and used by people. */
export const browserMethods = {
  'browser.list': method<AgentBrowserEntry[]>().takes('The open agent browsers.'),
  'browser.subscribe': repeatable<{ state: AgentBrowserState; frame?: AgentBrowserFrame }>().takesOnly(
    "Starts this connection's live view of an agent's browser: state and frames on topic browser:<agentId>.",
    { agentId },
  ),
  'browser.unsubscribe': repeatable().takesOnly("Ends this connection's live view of an agent's browser.", { agentId }),
  'browser.pull': reading<PulledView<AgentBrowserState, AgentBrowserFrame>>().takesOnly(
    "One state or frame of an agent's browser (phones and views of an agent on another PC).",
    { agentId, ...pulling },
  ),
  'browser.pullPart': reading<{ data: string }>().takesOnly('A part of a large frame.', { agentId, ...partOfFrame }),
  'browser.navigate': method<AgentBrowserState>().takesOnly(
    "Steers an agent's browser: a tab, an address or an action (back, forward, reload …).",
    {
      agentId,
      tab: is.anything<string>(),
      url: is.anything<string>(),
      action: is.anything<PageMove>(),
      window: is.anything<'show' | 'hide'>(),
      seat,
    },
  ),
  'browser.input': method<Ok>().takesOnly("A click, a key or typed text in an agent's browser.", {
    agentId,
    tab: is.anything<string>(),
    input: is.anything<LiveInput>(),
    seat,
  }),
  'browser.takeover': repeatable<AgentBrowserState>().takesOnly(
    'The person takes the browser over (on) or hands it back.',
    { agentId, on: is.anything<boolean>(), url: is.anything<string>(), wake: is.anything<boolean>(), seat },
  ),
};
