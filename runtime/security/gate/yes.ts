import type { AgreedFacts, FilledField } from '../../../common/browser/element-facts.ts';
import { OstrelError } from '../../../common/errors.ts';

/**
 * What a question named of a step, in the terms in which the step finds it again. What a page, a window or a phone shows
 * of it stands there as that was read: the text and whom it goes to in `fields`, the amount in `cart`.
 */
export interface NamedFacts extends AgreedFacts {
  /** What stood there out of sight. */
  unseen?: readonly FilledField[];
  /** The window or the app in which it happens, where that is no web page. */
  where?: string;
  /** The number of that window: no other gets the press. */
  window?: number;
  /** The program, or the app on a phone, that gets what is entered. */
  app?: string;
  /** The programs in whose windows a step on another PC works. That PC refuses others. */
  apps?: readonly string[];
  /** The programs that a picture of the screen shows. */
  shows?: readonly string[];
  /** The host that others are shown, with the owner's sign-in. */
  shown?: string;
  /** The site that gets it, without subdomains. */
  site?: string;
  /** The files and folders that it names, with the state of those that it hands over or runs. */
  files?: readonly string[];
  /** What is removed or written over, each as `lostAt` has it, with the state in which the question showed it. */
  lost?: readonly string[];
  /** The people, but for the owner, who get what it says or hands over. */
  hearers?: readonly string[];
  /**
   * Of a reply to a mail, without files: whom it reaches, `only` where that is one address, all that the agent wrote, and the
   * id of the letter that it answers.
   */
  reply?: { to: string; only?: string; text: string; letter?: string };
  /** How far the thread had come to which a letter goes. Its mailbox says so, and sends nothing if another was added since. */
  thread?: string;
  /** The ids of the stored secrets that it uses. */
  secrets?: readonly string[];
}

/** `state` is of all that stands there. */
export function lostAt(path: string, state: string): string {
  return `${path}\n${state}`;
}

const changedText =
  'BLOCKED – not executed. This is not what was allowed any more: there is another site, window, account, reader, file, text or amount than the question named. Nothing was done. I look at it again, and then take the step anew.';

/**
 * An agent's right to take a step, with the facts that the question about it named. Whatever fills in, presses or sends
 * for an agent takes one, and refuses when it finds others. Only the security gate makes them.
 */
export class Yes {
  readonly #named: Readonly<NamedFacts> | undefined;

  private constructor(
    readonly agentId: string,
    named?: NamedFacts,
    /** Somebody has just read the question about this very step, and said yes. */
    readonly isFresh = false,
  ) {
    this.#named = named;
  }

  static to(agentId: string, named?: NamedFacts, isFresh?: boolean): Yes {
    return new Yes(agentId, named, isFresh);
  }

  /** Nothing when nobody had to be asked: then nothing has to be found again. */
  get named(): Readonly<NamedFacts> | undefined {
    return this.#named;
  }

  /** Whether nothing that was found is another than the question named. */
  holdsFor(found: NamedFacts): boolean {
    const { secrets, lost = [], ...others } = found;
    const named = this.#named ?? {};
    const isSame = (fact: string) => {
      const [was, is] = [named, others].map((facts) => facts[fact as keyof AgreedFacts]);
      return was === undefined || JSON.stringify(was) === JSON.stringify(is);
    };
    const isNamed = (id: string) => named.secrets === undefined || named.secrets.includes(id);
    const shown = named.lost && new Set(named.lost);
    const wasShown = (one: string) => !shown || shown.has(one);
    return Object.keys(others).every(isSame) && (secrets ?? []).every(isNamed) && lost.every(wasShown);
  }

  /** Right before the effect, with what is there now. */
  require(found: NamedFacts): void {
    if (!this.holdsFor(found)) throw new OstrelError('conflict', changedText);
  }
}
