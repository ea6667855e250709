import { asText, type JsonObject } from '../../../../common/json.ts';
import { keepNewest } from '../../../../common/keep-newest.ts';
import { tryParseUrl } from '../../../../common/web-hosts.ts';
import type { SignIn, SignInQuestion } from '../../web-tabs.ts';

interface Asked {
  request: string;
  tab: number;
  question: SignInQuestion;
}

const mostAnswered = 100;

/** The servers that ask for a name and a password before they show anything, and which tab waits for it. */
export class SignIns {
  readonly #asked = new Map<string, Asked>();
  /** Asked again, they were wrong. */
  readonly #answered = new Map<string, true>();

  /** `answer`: without a sign-in, the server shows what it has for strangers. */
  constructor(private readonly answer: (request: string, signIn?: SignIn) => void) {}

  ask(tab: number, { request, url, realm }: JsonObject): void {
    const id = asText(request);
    const { host = '', protocol } = tryParseUrl(asText(url)) ?? {};
    const question = {
      site: host,
      realm: asText(realm),
      isSecure: protocol === 'https:',
      again: this.#answered.has(id),
    };
    this.#asked.set(id, { request: id, tab, question });
  }

  /** The page has gone on without an answer. */
  drop(request: string): void {
    this.#asked.delete(request);
  }

  of(tab: number): SignInQuestion | undefined {
    return this.#of(tab)?.question;
  }

  /** The parts of a page ask one by one; what the person answers is for all of them. */
  settle(tab: number, signIn?: SignIn): void {
    const first = this.#of(tab)?.question;
    for (const { request, question, tab: at } of [...this.#asked.values()]) {
      if (at !== tab || question.site !== first?.site || question.realm !== first.realm) continue;
      this.#asked.delete(request);
      this.#answered.set(request, true);
      keepNewest(this.#answered, mostAnswered);
      this.answer(request, signIn);
    }
  }

  #of(tab: number): Asked | undefined {
    return [...this.#asked.values()].find((asked) => asked.tab === tab);
  }
}
