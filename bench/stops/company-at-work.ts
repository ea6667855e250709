import type { Run } from '../../common/records/run.ts';
import { ModelServer } from '../../fakes/model-server/model-server.ts';
import type { Reply } from '../../fakes/model-server/steps.ts';
import { databaseFile } from '../../runtime/storage/data-paths.ts';
import { Database } from '../../runtime/storage/database.ts';
import { companionOn, isLook } from '../../tests/support/play-companion.ts';
import type { RpcClient } from '../../tests/support/rpc-client.ts';
import { RuntimeProcess } from '../../tests/support/runtime-process.ts';
import { modelOfWire } from '../../tests/support/scripted-company.ts';
import { AnswerWatch } from './answer-watch.ts';
import type { OldCompany } from './old-company.ts';

/** The old company on the built runtime, with a scripted model, a page and a client that waits for answers. */
export class CompanyAtWork {
  #running?: { runtime: RuntimeProcess; page: RpcClient; watch: AnswerWatch };
  readonly #scripts = new Map<string, Reply[]>();
  readonly #onRun = new Map<string, (run: Run) => void>();

  constructor(
    readonly data: string,
    readonly company: OldCompany,
    readonly model: ModelServer,
  ) {
    // Each line that a scene sends has a word of its own, by which the model knows its script.
    model.respond = ({ input, raw }) => {
      if (isLook(raw)) return '{}';
      const word = [...this.#scripts.keys()].find((known) => input.includes(known)) ?? '';
      return this.#scripts.get(word)?.shift() ?? 'Fine. <idle/>';
    };
  }

  static startModel(): Promise<ModelServer> {
    return ModelServer.start({ models: [modelOfWire.chat] });
  }

  get runtime(): RuntimeProcess {
    return this.#now.runtime;
  }

  get page(): RpcClient {
    return this.#now.page;
  }

  get watch(): AnswerWatch {
    return this.#now.watch;
  }

  async start(more?: Record<string, string>): Promise<void> {
    const env = { ...companionOn, OSTREL_TEST_FILE_GRACE_MS: '0', ...more };
    const runtime = await RuntimeProcess.start({ data: this.data, fake: false, env });
    const page = await runtime.connect();
    page.onEvent = ({ event, data }) => {
      if (event === 'run.upserted') this.#onRun.get((data as Run).agentId)?.(data as Run);
    };
    await page.subscribe('org');
    this.#running = { runtime, page, watch: new AnswerWatch(runtime) };
  }

  async stop(): Promise<void> {
    this.#running?.watch.stop();
    await this.#running?.runtime.stop('SIGKILL');
    this.#running = undefined;
  }

  withData<Result>(use: (db: Database) => Result): Result {
    const db = new Database(databaseFile(this));
    try {
      return use(db);
    } finally {
      // Closed in good order, it renews SQLite's statistics, after which the runtime reads its schema anew.
      db.raw.close();
    }
  }

  /** A new chat with one of the agents. Each call sends a line there and waits for the turn that uses up the replies. */
  async talk(agent: number, word: string): Promise<(...replies: Reply[]) => Promise<string>> {
    const { page, company } = this;
    const agentId = company.agents[agent]!;
    const { id: conversationId } = await page.call('chats.create', { title: word, agentIds: [agentId] });
    await page.subscribe(`runs:${agentId}`);
    return async (...replies) => {
      this.#scripts.set(word, replies);
      const ended = new Promise<void>((resolve) =>
        this.#onRun.set(agentId, ({ endedAt }) => endedAt && replies.length === 0 && resolve()),
      );
      await page.call('messages.send', { conversationId, body: word });
      await ended;
      return conversationId;
    };
  }

  get #now() {
    if (!this.#running) throw new Error('The runtime does not run.');
    return this.#running;
  }
}
