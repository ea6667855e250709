import { retold, type ToldText } from '../../../common/browser/told-text.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import { isWebTabId } from '../../../common/records/side-tabs.ts';
import type { Services } from '../../services.ts';
import { contextChatId } from '../../tools/chat-context.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Where } from '../places/browser-place.ts';
import { tabName } from '../tools/tab-name.ts';
import type { PlaceChoice } from '../tools/tool-parts.ts';
import { PersonPlace } from './person-place.ts';

const mostPages = 200;
const longestSeen = 100_000;

interface SeenPage {
  url: ToldText;
  snapshot: ToldText;
}

/** What agents remember of the websites in the app's window: where they worked last, and what they read there. */
export class PersonBrowser {
  /** By agent, chat and part. */
  readonly #last = new Map<string, Where>();
  /** By agent and tab; the tab last used in a place also goes by the place's name. */
  readonly #seen = new Map<string, SeenPage>();
  /** The tab of the last answer, by turn and space, and by agent, chat and space. */
  readonly #inTurn = new Map<string, string>();
  readonly #inChat = new Map<string, string>();

  constructor({ bus }: Pick<Services, 'bus'>) {
    // An agent's number may be another one's by now.
    bus.on('ids.moved', () => {
      this.#last.clear();
      this.#seen.clear();
      this.#inChat.clear();
    });
  }

  /** For questions to the owner. */
  withTabNames(context: ToolContext, args: JsonObject): JsonObject {
    return typeof args.tab === 'string' ? { ...args, tab: tabName(context, args.tab) } : args;
  }

  /** Nothing when the agent means its own browser. The next call in this chat is meant for the same place. */
  placeFor(context: ToolContext, choice: PlaceChoice): PersonPlace | undefined {
    const where = this.whereOf(context, choice);
    this.#last.set(keyOf(context), where);
    keepNewest(this.#last, mostPages);
    return where === 'own' ? undefined : new PersonPlace(context, where, this);
  }

  /** The tabs that are open there, for a look that changes nothing. */
  tabsIn(context: ToolContext, where: Exclude<Where, 'own'>): ReturnType<PersonPlace['tabs']> {
    return new PersonPlace(context, where, this).tabs({});
  }

  isMeant(context: ToolContext, choice: PlaceChoice): boolean {
    return this.whereOf(context, choice) !== 'own';
  }

  /** What the agent last read of the tab. */
  lastSeen(context: ToolContext, choice: PlaceChoice): SeenPage | undefined {
    const place = choice.tab ?? this.whereOf(context, choice);
    return known(this.#seen, context, ` ${place}`);
  }

  /**
   * The tab that the agent looked at or worked in last in its turn, or in this chat before: what it does now, it does by what
   * it read there, and the person may look at another one by now.
   */
  tabInHand(context: ToolContext, space: string): string | undefined {
    return this.#inTurn.get(`${context.runId} ${space}`) ?? known(this.#inChat, context, ` ${space}`);
  }

  noteInHand(context: ToolContext, space: string, tab: string): void {
    const places = [
      [this.#inTurn, context.runId],
      [this.#inChat, keyOf(context)],
    ] as const;
    for (const [tabs, whose] of places) {
      tabs.delete(`${whose} ${space}`);
      tabs.set(`${whose} ${space}`, tab);
      keepNewest(tabs, mostPages);
    }
  }

  /** `more`: what changed since; else all of the page. */
  noteSeen(
    context: ToolContext,
    { tab, where, url }: { tab: string; where: Where; url: ToldText },
    text: ToldText,
    more = false,
  ): void {
    const known = more ? this.lastSeen(context, { tab }) : undefined;
    const joined = (now: string, before: string) => `${now}\n${before}`.slice(0, longestSeen);
    const seen = { url, snapshot: known ? retold(joined, text, known.snapshot) : text };
    for (const place of [tab, where]) {
      this.#seen.delete(`${keyOf(context)} ${place}`);
      this.#seen.set(`${keyOf(context)} ${place}`, seen);
    }
    keepNewest(this.#seen, mostPages);
  }

  /** Where the agent would work. */
  whereOf(context: ToolContext, { tab, where }: PlaceChoice): Where {
    const chat = contextChatId(context);
    if (where === 'chat' && !chat) {
      throwBadRequest(
        "This run has no chat, so there is no chat area: where: 'own' is my own browser, 'global' the person's pane.",
      );
    }
    if (where) return where;
    const last = known(this.#last, context) ?? 'own';
    if (tab === undefined) return last;
    if (!isWebTabId(tab)) return 'own';
    return last === 'own' ? (chat ? 'chat' : 'global') : last;
  }
}

/** Each part of an agent that has split its work reads and works for itself. */
function keyOf(context: ToolContext, part = context.split?.splitId ?? ''): string {
  return `${context.agent.id} ${contextChatId(context) ?? ''} ${part}`;
}

/** A part begins where its agent was. */
function known<Kept>(kept: ReadonlyMap<string, Kept>, context: ToolContext, rest = ''): Kept | undefined {
  return kept.get(`${keyOf(context)}${rest}`) ?? kept.get(`${keyOf(context, '')}${rest}`);
}
