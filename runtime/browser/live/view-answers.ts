import { dropUndefined, eachField } from '../../../common/columns.ts';
import { asNumber, asObject, asObjects, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { Result } from '../../../common/methods/methods.ts';
import type {
  AgentBrowserFrame,
  AgentBrowserState,
  BrowserHolder,
  BrowserTab,
  LiveFrame,
  SideTabState,
} from '../../../common/records/live-view.ts';
import { readSaved } from '../../pane/live/side-view.ts';

type ViewMethod =
  | `browser.${'pull' | 'pullPart' | 'navigate' | 'input' | 'takeover'}`
  | `side.${'pull' | 'pullPart' | 'nav' | 'input' | 'open'}`;

/** What another PC answers about a browser that is there. It may run another version: what it leaves out is empty here. */
export const viewAnswers: { [Name in ViewMethod]: (answer: unknown) => Result<Name> } = {
  'browser.pull': (answer) => pulled(answer, browserState, browserFrame),
  'browser.pullPart': partOf,
  'browser.navigate': browserState,
  'browser.input': () => ({ ok: true }),
  'browser.takeover': browserState,
  'side.pull': (answer) => pulled(answer, tabState, frameIn),
  'side.pullPart': partOf,
  'side.nav': () => ({ ok: true }),
  'side.input': () => ({ ok: true }),
  'side.open': (answer) => eachField<Result<'side.open'>>({ ok: true, tab: textIn(asObject(answer).tab) }),
};

function pulled<State, Frame>(answer: unknown, state: (sent: unknown) => State, frame: (sent: JsonObject) => Frame) {
  const { state: sent, frame: picture, parts } = asObject(answer);
  const shown = isPlainObject(picture) ? frame(picture) : undefined;
  return dropUndefined<{ state: State; frame?: Frame; parts?: number }>({
    state: state(sent),
    frame: shown,
    parts: asNumber(parts),
  });
}

function partOf(answer: unknown): { data: string } {
  return { data: asText(asObject(answer).data) };
}

function browserState(sent: unknown): AgentBrowserState {
  const { agentId, open, tabs, tab, live, shown, error, takeover, at } = asObject(sent);
  return eachField<AgentBrowserState>({
    agentId: asText(agentId),
    open: open === true,
    tabs: asObjects(tabs).map(browserTab),
    tab: textIn(tab),
    live: live === true,
    shown: shown === true || undefined,
    error: textIn(error),
    takeover: isPlainObject(takeover) ? takeoverIn(takeover) : undefined,
    at: asNumber(at) ?? 0,
  });
}

function browserTab({ tab, url, title, active }: JsonObject): BrowserTab {
  return eachField<BrowserTab>({ tab: asText(tab), url: asText(url), title: asText(title), active: active === true });
}

type Takeover = NonNullable<AgentBrowserState['takeover']>;

function takeoverIn({ since, waiting, by }: JsonObject): Takeover {
  const held = { since: asNumber(since) ?? 0, waiting: waiting === true };
  return eachField<Takeover>({ ...held, by: isPlainObject(by) ? holderIn(by) : undefined });
}

function holderIn({ person, name, device, window, site }: JsonObject): BrowserHolder {
  const place = { device: textIn(device), window: textIn(window), site: textIn(site) };
  return eachField<BrowserHolder>({ person: asText(person), name: asText(name), ...place });
}

function browserFrame(sent: JsonObject): AgentBrowserFrame {
  const [frame, held] = [frameIn(sent), sent.held === true || undefined];
  return eachField<AgentBrowserFrame>({ ...frame, site: frame.site, agentId: asText(sent.agentId), held });
}

function frameIn({ tab, data, width, height, at, site }: JsonObject): LiveFrame {
  const size = { width: asNumber(width) ?? 0, height: asNumber(height) ?? 0 };
  const picture = { tab: asText(tab), data: asText(data), ...size, at: asNumber(at) ?? 0 };
  return eachField<LiveFrame>({ ...picture, site: textIn(site) });
}

function tabState(sent: unknown): SideTabState {
  const { tab, pc, open, live, url, title, back, forward, loading, dialog, editing, saved, error, at } = asObject(sent);
  return eachField<SideTabState>({
    tab: asText(tab),
    pc: asText(pc),
    open: open === true,
    live: live === true,
    url: asText(url),
    title: asText(title),
    back: back === true,
    forward: forward === true,
    loading: loading === true,
    dialog: isPlainObject(dialog) ? dialogIn(dialog) : undefined,
    editing: asNumber(editing),
    saved: readSaved(saved),
    error: textIn(error),
    at: asNumber(at) ?? 0,
  });
}

type PageDialog = NonNullable<SideTabState['dialog']>;

function dialogIn({ type, message }: JsonObject): PageDialog {
  return eachField<PageDialog>({ type: asText(type), message: asText(message) });
}

function textIn(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}
