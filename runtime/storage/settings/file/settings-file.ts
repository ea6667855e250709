import { dirname, join } from 'node:path';
import { errorText } from '../../../../common/errors.ts';
import { type ParsedSettings, parseSettingsText } from '../../../../common/settings/parse-settings-text.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { normalizeText } from '../../../../common/text/normalize-text.ts';
import type { Clock } from '../../../../common/time/clock.ts';
import { type ReadProblem, type ReadResult, readTextFile } from '../../../../machine/files/read-text-file.ts';
import { type OwnWrites, writeFileAtomic } from '../../../../machine/files/write-file-atomic.ts';
import { guarded, type Log } from '../../../../machine/log/log.ts';
import { dataEntries } from '../../data-entries.ts';
import { TextDocument } from '../../text-files/text-document.ts';
import type { DefaultContext } from '../registry/definitions.ts';
import { renderSettingsSchema, schemaFileName } from './render-settings.ts';

interface SettingsFileOptions {
  dataDir: string;
  context: DefaultContext;
  clock: Clock;
  log?: Log;
  writes?: OwnWrites;
}

const limits = { maxBytes: mebibyte };

const readProblems: Record<ReadProblem, string> = {
  'too-large': 'settings.json is too large to use',
  'not-text': 'settings.json is not a text file',
  unreadable: 'settings.json cannot be read',
};

/** settings.json on the disk, with its schema beside it. It never writes over a text that nobody has read or kept. */
export class SettingsFile {
  readonly #document: TextDocument;
  /** What the file held when it was last read or written. */
  #seen: string | undefined;
  #keepCopy = false;
  #schemaDone = false;

  constructor(private readonly options: SettingsFileOptions) {
    const { dataDir, clock, writes } = options;
    this.#document = new TextDocument({ file: join(dataDir, dataEntries.settings), limits, clock, writes });
  }

  /** Nothing when the file is missing. */
  read(): ParsedSettings | undefined {
    const result = this.#readAfresh();
    this.#seen = seenKey(result);
    this.#keepCopy = false;
    if (result.kind === 'missing') return undefined;
    return result.kind === 'ok' ? parseSettingsText(result.text) : { whole: readProblems[result.problem] };
  }

  changed(): boolean {
    return seenKey(this.#readAfresh()) !== this.#seen;
  }

  /** The text last read goes to settings.rejected.json before it is written over. */
  keepCopy(): void {
    this.#keepCopy = true;
  }

  /** Keeps settings that the person's file does without, and says whether that worked. */
  keepBefore(text: string): boolean {
    const { dataDir, writes, log } = this.options;
    return (
      guarded(log, 'earlier settings not kept', () => {
        writeFileAtomic(join(dataDir, 'settings.before-defaults.json'), text, writes);
        return true;
      }) === true
    );
  }

  /** Gives why the file does not hold the text now. */
  write(text: string): unknown {
    this.#writeSchemaOnce();
    const written = `text:${normalizeText(text)}`;
    if (written === this.#seen) return undefined;
    try {
      if (Buffer.byteLength(text) > limits.maxBytes) throw new Error('It would be too large to read back.');
      this.#document.write(text, () => this.#beforeReplacing());
    } catch (error) {
      this.options.log?.warn('settings.json not written', { error: errorText(error) });
      return error;
    }
    this.#seen = written;
    this.#keepCopy = false;
    return undefined;
  }

  /** An edit can leave time and size as they were, so only the content tells. */
  #readAfresh(): ReadResult {
    this.#document.forget();
    return this.#document.safeCheck();
  }

  #beforeReplacing(): void {
    if (this.changed()) throw new Error('It was edited meanwhile.');
    // What cannot be copied, such as a file that cannot be read, can still be moved aside.
    if (this.#keepCopy && !this.#document.keepRejected('copy') && !this.#document.keepRejected('move')) {
      throw new Error('Its text could not be kept in settings.rejected.json.');
    }
  }

  #writeSchemaOnce(): void {
    if (this.#schemaDone) return;
    this.#schemaDone = true;
    const { context, writes, log } = this.options;
    const file = join(dirname(this.#document.file), schemaFileName);
    const text = renderSettingsSchema(context);
    const standing = readTextFile(file, limits);
    try {
      if (standing.kind !== 'ok' || standing.text !== normalizeText(text)) writeFileAtomic(file, text, writes);
    } catch (error) {
      log?.warn('settings.schema.json not written', { error: errorText(error) });
    }
  }
}

function seenKey(result: ReadResult): string {
  if (result.kind === 'missing') return 'missing';
  return result.kind === 'ok' ? `text:${result.text}` : `sig:${result.sig}`;
}
