import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { errorText } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';

const answers = ['later', 'asked', 'declined', 'unanswered', 'failed'] as const;
export type SetupAnswer = (typeof answers)[number];

/** Each version of the install script is a build of its own. */
export function brokerBuild(script: string): string {
  return sha256Hex(readFileSync(script)).slice(0, 16).toUpperCase();
}

/** What came of the last question to the person, for one build of the broker. */
export class SetupAnswers {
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
