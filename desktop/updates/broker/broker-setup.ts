import { mkdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { BrokerState } from '../../../common/desktop/desktop-api.ts';
import type { BrokerReport } from '../../../common/desktop/port-messages.ts';
import { errorText } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { holdFile } from '../../../machine/files/hold-file.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { Dialogs } from '../../platform/services.ts';
import { runInstallScript, type ScriptEnd } from './run-install-script.ts';

const offered = 'Settings › General offers it';
const offeredUpdate = 'Settings › General offers the update';
const olderRuns = 'desktop broker update available: the older broker keeps running,';

const texts: Record<BrokerOutcome, Texts> = {
  installed: { setUp: 'desktop broker setup: installed and running' },
  'other-user': {
    setUp:
      'desktop broker: set up by another Windows user of this PC and serves only that user – nothing to set up here; Windows is not asked',
  },
  later: {
    setUp: `desktop broker setup: not set up, the person chose Later – ${offered}; Windows is not asked`,
    update: `${olderRuns} the person chose Later – ${offeredUpdate}; Windows is not asked`,
    unreadable: `desktop broker setup: the check could not read the broker's state, the person chose Later – ${offered}; Windows is not asked`,
  },
  declined: {
    setUp: `desktop broker setup: the Windows prompt got no Yes – ${offered}; Windows is not asked again by itself`,
    update: `${olderRuns} the Windows prompt got no Yes – ${offeredUpdate}; Windows is not asked again by itself`,
  },
  unanswered: {
    setUp: `desktop broker setup: the Windows prompt got no answer in time, the request was ended – ${offered}; Windows is not asked again by itself`,
    update: `${olderRuns} the Windows prompt got no answer in time – ${offeredUpdate}; Windows is not asked again by itself`,
  },
  failed: { setUp: 'desktop broker setup failed', update: 'desktop broker update failed' },
};

const answers = ['later', 'asked', 'declined', 'unanswered', 'failed'] as const;

export interface BrokerSetupOptions {
  /** Missing where there is no broker to set up: only an installed app on Windows has one. */
  script?: string;
  /** The app, which Windows names when it asks. */
  exe: string;
  /** The app started without a window. */
  background: boolean;
  localAppData?: string;
  /** The folders in the broker's store, one for each build. */
  listBuilds(): string[];
  dialogs: Pick<Dialogs, 'ask'>;
  report(report: BrokerReport): void;
  changed(state: BrokerState): void;
  log(text: string): void;
  run?(args: string[], limitMs?: number): Promise<ScriptEnd>;
  takeLock?: typeof takeSetupLock;
}

const promptMs = 3 * minuteMs;
const cancelledInWindows = 1223;
const stuckBroker =
  'the running broker did not stop (its service, or a process it started); a restart of Windows ends it, then Settings › General sets it up';

/** Offers and installs the service by which agents reach the lock screen and the questions of Windows. */
export class BrokerSetup {
  readonly #answers: SetupAnswers;
  readonly #build: string;
  #state: BrokerState;
  #flow?: Promise<void>;
  #isStart = false;
  /** The person pressed the button. */
  #wanted = false;
  #older = false;
  #unreadable = false;

  constructor(private readonly options: BrokerSetupOptions) {
    const { script, localAppData, log } = options;
    this.#answers = new SetupAnswers(localAppData, log);
    this.#build = script ? brokerBuild(script) : '';
    this.#state = { state: script ? 'checking' : 'unavailable' };
  }

  start(): void {
    if (!this.options.script || this.options.background) return;
    this.options.log(
      'desktop broker check started; Tamsel asks the person before Windows asks for administrator rights',
    );
    this.#isStart = true;
    this.#begin();
  }

  async state(): Promise<BrokerState> {
    const { state } = this.#state;
    if (state === 'checking' || state === 'missing') this.#begin();
    return this.#state;
  }

  /** The person's button. */
  async setUp(): Promise<BrokerState> {
    const { state } = this.#state;
    if (state === 'missing' || state === 'checking' || state === 'asking') {
      this.#wanted = true;
      if (state === 'missing' && !this.#flow) this.#show('asking');
      this.#begin();
    }
    return this.#state;
  }

  #begin(): void {
    this.#flow ??= this.#run()
      .catch(() => {
        this.#show('missing', 'failed');
        this.options.log('desktop broker setup failed (reason: internal_error)');
      })
      .finally(() => {
        this.#flow = undefined;
        this.#isStart = false;
        this.#wanted = false;
      });
  }

  async #run(): Promise<void> {
    const { log, takeLock = takeSetupLock } = this.options;
    const isAsked = this.#wanted && this.#state.state === 'asking';
    if (!isAsked && (await this.#isSettled())) return;
    const release = takeLock();
    if (!release) {
      this.#show('missing', this.#answers.get(this.#build));
      log('desktop broker setup left to another company of this PC, which asks the person now');
      return;
    }
    try {
      await this.#ask();
    } finally {
      release();
    }
  }

  /** Looks whether there is anything to set up. */
  async #isSettled(): Promise<boolean> {
    const check = await this.#script(['-Check']);
    if (!('code' in check)) {
      this.#end('failed', { reason: 'check_failed', detail: 'problem' in check ? check.problem : undefined });
      return true;
    }
    const { code } = check;
    if (code === 0 || code === 5) {
      const found = code === 0 ? 'installed' : 'other-user';
      if (this.#state.state !== found) this.#end(found);
      return true;
    }
    this.#older = code === 3;
    this.#unreadable = code !== 2 && code !== 3;
    if (this.#unreadable) {
      this.options.log(`desktop broker check ended with exit ${code}; a new setup may repair it`);
    }
    return false;
  }

  async #ask(): Promise<void> {
    const remembered = this.#answers.get(this.#build);
    if (!this.#wanted && (!this.#isStart || remembered)) {
      const isFirst = this.#state.state === 'checking';
      this.#show('missing', remembered);
      if (isFirst && remembered) this.#tell(remembered);
      return;
    }
    this.#show('asking');
    const answer = await this.#consent();
    if (answer === undefined) return this.#show('missing');
    if (answer === 'later') {
      this.#answers.set(this.#build, 'later');
      return this.#end('later');
    }
    // A crash while Windows asks is never followed by a question that nobody asked for.
    this.#answers.set(this.#build, 'asked');
    this.#show('waiting');
    const { outcome, ...detail } = await this.#install();
    if (outcome !== 'installed' && outcome !== 'other-user') this.#answers.set(this.#build, outcome);
    this.#end(outcome, detail);
    if (outcome === 'installed') this.#countOldBuilds();
  }

  async #consent(): Promise<'set-up' | 'later' | undefined> {
    const answer = await this.options.dialogs.ask({
      title: 'Tamsel',
      message: this.#older ? 'Update the desktop broker?' : 'Set up the desktop broker?',
      detail:
        'It lets agents in Trust AI mode operate the lock screen and Windows prompts. Windows then asks for administrator rights.',
      buttons: [this.#older ? 'Update' : 'Set up', 'Later'],
      cancel: -1,
    });
    return ([undefined, 'set-up', 'later'] as const)[answer + 1];
  }

  async #install(): Promise<BrokerDetail & { outcome: BrokerOutcome }> {
    const { exe } = this.options;
    const end = await this.#script(['-AppExe', exe, '-PromptApp', exe], promptMs);
    if ('late' in end) {
      return { outcome: 'unanswered', detail: 'not answered within 180 s, the request was ended' };
    }
    if ('problem' in end) return { outcome: 'failed', reason: 'not_started', detail: end.problem };
    const { code } = end;
    if (code === cancelledInWindows) return { outcome: 'declined' };
    if (code === 5) return { outcome: 'other-user' };
    if (code !== 0) return { outcome: 'failed', code, detail: code === 4 ? stuckBroker : undefined };
    const check = await this.#script(['-Check']);
    if ('code' in check && check.code === 0) return { outcome: 'installed' };
    return {
      outcome: 'failed',
      code: 'code' in check ? check.code : undefined,
      reason: 'not_confirmed',
      detail: 'install.ps1 ended with 0, but its -Check does not find the current broker running',
    };
  }

  #script(args: string[], limitMs?: number): Promise<ScriptEnd> {
    const { script = '', run = (more, ms) => runInstallScript(script, more, { limitMs: ms }) } = this.options;
    return run(args, limitMs);
  }

  #end(outcome: BrokerOutcome, detail: BrokerDetail = {}): void {
    if (outcome === 'installed' || outcome === 'other-user') {
      this.#older = false;
      this.#unreadable = false;
      this.#show(outcome);
    } else this.#show('missing', outcome);
    this.#tell(outcome, detail);
  }

  #tell(outcome: BrokerOutcome, detail: BrokerDetail = {}): void {
    const { code } = detail;
    this.options.log(outcomeLine(outcome, { older: this.#older, unreadable: this.#unreadable }, detail));
    this.options.report({
      state: outcome,
      script: this.options.script ?? '',
      ...(code !== undefined && { code }),
    });
  }

  #countOldBuilds(): void {
    const old = this.options.listBuilds().filter((name) => name !== this.#build).length;
    if (old > 0) {
      this.options.log(
        `desktop broker: ${old} previous version folder(s) left in the broker's store (old_version_kept)`,
      );
    }
  }

  #show(state: BrokerState['state'], why?: BrokerState['why']): void {
    const isOffer = state === 'missing' || state === 'asking' || state === 'waiting';
    const next: BrokerState = { state, ...(why && { why }), ...(this.#older && isOffer && { older: true }) };
    const { state: was, why: wasWhy, older } = this.#state;
    if (was === next.state && wasWhy === next.why && older === next.older) return;
    this.#state = next;
    this.options.changed(next);
  }
}

type BrokerOutcome = BrokerReport['state'];

interface Texts {
  setUp: string;
  update?: string;
  /** While nobody could tell whether there is a broker. */
  unreadable?: string;
}

interface BrokerDetail {
  code?: number;
  reason?: string;
  detail?: string;
}

function outcomeLine(
  outcome: BrokerOutcome,
  { older, unreadable }: { older: boolean; unreadable: boolean },
  { code, reason, detail }: BrokerDetail,
): string {
  const { setUp, update, unreadable: unread } = texts[outcome];
  const text = (older && update) || (unreadable && unread) || setUp;
  const facts = [code !== undefined && `exit ${code}`, reason && `reason: ${reason}`].filter(Boolean).join(', ');
  return `${text}${facts && ` (${facts})`}${detail ? `: ${detail}` : ''}`;
}

type SetupAnswer = (typeof answers)[number];

/** Each version of the install script is a build of its own. */
function brokerBuild(script: string): string {
  return sha256Hex(readFileSync(script)).slice(0, 16).toUpperCase();
}

/** What came of the last question to the person, for one build of the broker. */
class SetupAnswers {
  readonly #file?: string;
  #last?: { build: string; answer: SetupAnswer };

  constructor(
    localAppData: string | undefined,
    private readonly log: (text: string) => void,
  ) {
    this.#file = localAppData && join(localAppData, 'TamselDesktopBroker', 'setup-answer.json');
  }

  /** Who ended the app while Windows asked gave no Yes. */
  get(build: string): Exclude<SetupAnswer, 'asked'> | undefined {
    const said = this.#read() ?? this.#last;
    if (said?.build !== build) return undefined;
    return said.answer === 'asked' ? 'declined' : said.answer;
  }

  set(build: string, answer: SetupAnswer): void {
    this.#last = { build, answer };
    if (!this.#file) return;
    try {
      mkdirSync(dirname(this.#file), { recursive: true });
      writeFileAtomic(this.#file, JSON.stringify(this.#last));
    } catch (error) {
      this.log(`desktop broker answer not saved: ${errorText(error)}`);
    }
  }

  #read(): { build: string; answer: SetupAnswer } | undefined {
    const { build, answer: said } = asObject(this.#file && readJsonFile(this.#file));
    const answer = answers.find((each) => each === said);
    return typeof build === 'string' && answer ? { build, answer } : undefined;
  }
}

/** Lets one company's process at a time ask the person. Gives what releases it, or nothing while another one holds it. */
function takeSetupLock(): (() => void) | undefined {
  const lock = attempt(() => holdFile(join(tmpdir(), 'tamsel-broker-setup.held')));
  return lock && (() => lock.close());
}
