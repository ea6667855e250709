import { expect } from 'vitest';
import { deferred } from '../../../../common/deferred.ts';
import { testMailTarget } from '../mail-target.test-support.ts';
import { openMailbox } from '../tools/mailbox-connector.ts';
import { type Fate, RandomPost } from './random-post.test-support.ts';

const timeoutMs = 60;
const pace = { backoffMinMs: 5, backoffMaxMs: 5 };
const friends = ['eva@y.de', 'bob@z.de'];
const stranger = 'carl@strangers.de';

/**
 * An agent writes letters and answers mail while connections are cut, answers get lost and its runtime is killed. It
 * tries again whatever failed, unless it finds the letter among those sent. Nothing may go out twice, nothing to a
 * stranger, and it hears of each mail once.
 */
export async function playRandomMail(seed: number): Promise<void> {
  const post = new RandomPost((command) => agent.fate(command));
  const agent = new RandomAgent(seed, post, await post.open());
  try {
    await agent.play();
    agent.check();
  } catch (error) {
    throw new Error(`Mail ${seed}: ${(error as Error).message}\n${agent.story.join('\n')}`, { cause: error });
  }
}

class Killed extends Error {}

interface Runtime {
  mailbox: Awaited<ReturnType<typeof openMailbox>>;
  /** Ends when it is killed. */
  death: Promise<never>;
}

class RandomAgent {
  readonly story: string[] = [];
  /** What outlives a runtime. */
  readonly #kept = new Map<string, unknown>();
  /** To whom each letter may go, by its subject. */
  readonly #letters = new Map<string, string>();
  readonly #claimed = new Set<string>();
  /** The UID that each mail had when the agent was told of it. */
  readonly #told: number[] = [];
  #arrived = 0;
  #dice: number;
  /** Nothing goes wrong. */
  #isCalm = true;
  #runtime?: Runtime;
  #kill = () => {};

  constructor(
    seed: number,
    private readonly post: RandomPost,
    private readonly servers: Awaited<ReturnType<RandomPost['open']>>,
  ) {
    this.#dice = ((seed * 7919) % 2_147_483_646) + 1;
  }

  async play(): Promise<void> {
    this.#runtime = await this.#start();
    await expect.poll(() => this.#kept.has('mark')).toBe(true);
    this.#isCalm = false;
    for (let step = 1; step <= 6; step++) {
      if (this.#below(4) === 0) this.#renameSent();
      if (this.#below(5) === 0) this.post.rebuild();
      if (this.#below(2) === 0) await this.#answer(`Question ${step}.`);
      else await this.#send(`Letter ${step}.`, 'send', { to: this.#pick(friends) });
    }
    this.#isCalm = true;
    while (!(await this.#call('folders', {}).catch(() => ''))) this.story.push('  once more');
    await expect.poll(() => this.#told.length, { timeout: 5000 }).toBeGreaterThanOrEqual(this.#arrived);
    await this.#runtime?.mailbox.close();
  }

  check(): void {
    for (const [subject, to] of this.#letters) {
      const sent = this.post.delivered.filter(({ raw }) => raw.includes(subject));
      expect(sent.length, `${subject} went out`).toBeLessThanOrEqual(1);
      if (this.#claimed.has(subject)) expect(sent.length, `${subject} is called sent`).toBe(1);
      for (const mail of sent) expect(mail.to, subject).toEqual([to]);
    }
    const mails = this.#told.map((uid) => this.post.mailOf(uid));
    expect(mails.length, 'mails told').toBe(this.#arrived);
    expect(new Set(mails).size, 'mails told once').toBe(this.#arrived);
  }

  fate(command: string): Fate {
    const odds = { '.': 2, APPEND: 3 }[command] ?? 12;
    if (this.#isCalm || this.#below(odds) > 0) return 'fine';
    const fate = this.#pick<Fate | 'kill'>(['refused', 'cut', 'lost', 'silent', 'kill']);
    this.story.push(`  ${command}: ${fate}`);
    if (fate !== 'kill') return fate;
    this.#kill();
    return this.#pick<Fate>(['cut', 'lost']);
  }

  #below(limit: number): number {
    this.#dice = (this.#dice * 48_271) % 2_147_483_647;
    return Math.floor((this.#dice / 2_147_483_647) * limit);
  }

  #pick<Item>(items: readonly Item[]): Item {
    return items[this.#below(items.length)] as Item;
  }

  #renameSent(): void {
    const { sent } = this.post;
    sent.name = sent.name === 'Sent' ? 'Gesendet' : 'Sent';
    this.story.push(`Sent is called ${sent.name}`);
  }

  /** Once a runtime is killed it changes nothing on the disk and begins no letter. One that it was sending may still go out. */
  async #start(): Promise<Runtime> {
    let isDead = false;
    const killed = deferred<void>();
    const assertCurrent = () => {
      if (isDead) throw new Killed();
    };
    const kept = (key: string) => ({
      get: () => this.#kept.get(key),
      set: (value: unknown) => {
        assertCurrent();
        this.#kept.set(key, structuredClone(value));
      },
    });
    this.#kill = () => {
      isDead = true;
      this.post.hangUp();
      killed.resolve();
    };
    const { target } = testMailTarget(this.servers.imap, {
      smtp: this.servers.smtp,
      assertCurrent,
      mark: kept('mark'),
      notInSent: kept('letters'),
      onNewMail: ({ messageIds = [] }) => {
        assertCurrent();
        this.#told.push(...messageIds.map((id) => Number(id.split('/')[2])));
      },
    });
    const death = killed.promise.then(() => Promise.reject(new Killed()));
    death.catch(() => {});
    try {
      return { mailbox: await openMailbox(target, { timeoutMs, watcher: pace }), death };
    } catch {
      return this.#start();
    }
  }

  /** Starts a new runtime after a kill. */
  async #call(name: string, args: object): Promise<string> {
    this.#runtime ??= await this.#start();
    const { mailbox, death } = this.#runtime;
    const calling = mailbox.callTool(name, { ...args });
    calling.catch(() => {});
    try {
      const { content } = await Promise.race([calling, death]);
      const text = content.map((item) => (item.type === 'text' ? item.text : '')).join('');
      this.story.push(`  ${name}: ${text.split('\n').slice(0, 3).join(' | ')}`);
      return text;
    } catch (error) {
      this.story.push(`  ${name}: ${error}`);
      if (error instanceof Killed) {
        void mailbox.close();
        this.#runtime = undefined;
      }
      throw error;
    }
  }

  async #answer(subject: string): Promise<void> {
    const sender = this.#pick(['eva@y.de', 'Eva', '']);
    this.#arrived++;
    this.post.receive(`From: ${sender}\nTo: me@x.de, ${stranger}\nSubject: ${subject}\n\nDue?`);
    const search = () => this.#call('search', {});
    for (;;) {
      const found = await search().catch(String);
      const [, id] = new RegExp(`"${subject}".*\\n +id: (\\S+)`).exec(found) ?? [];
      if (id) return this.#send(subject, 'reply', { id, to: sender });
    }
  }

  /** As an agent does it: until the letter is sent, or found among those sent. */
  async #send(subject: string, tool: string, { to, ...args }: { to: string; id?: string }): Promise<void> {
    this.#letters.set(subject, to);
    this.story.push(`${subject} to ${to}`);
    const letter = tool === 'send' ? { to, subject } : args;
    for (;;) {
      try {
        const answer = await this.#call(tool, { ...letter, text: `Words of ${subject}` });
        if (answer.startsWith('Sent')) this.#claimed.add(subject);
        if (/^Sent|may have gone out|no address to reply to|out of date/.test(answer)) return;
      } catch (error) {
        // After a kill it may begin anew without knowing of an earlier try.
        const looks = error instanceof Killed ? this.#below(3) > 0 : (error as { sent?: boolean }).sent;
        if (looks && (await this.#isAmongSent(subject))) return;
      }
    }
  }

  async #isAmongSent(subject: string): Promise<boolean> {
    for (;;) {
      const found = await this.#call('search', { folder: 'sent' }).catch(() => '');
      if (/ in | match/.test(found)) return found.includes(subject);
    }
  }
}
