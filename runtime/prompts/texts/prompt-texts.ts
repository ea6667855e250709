import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { OstrelError } from '../../../common/errors.ts';
import { withHowIWork } from '../../../common/org/instruction-sections.ts';
import type { TextLevel } from '../../../common/records/text-entry.ts';
import type { Services } from '../../services.ts';
import { isAgentFolderName } from '../../storage/agent-folder.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import { OpenFile } from '../../storage/text-files/open-file.ts';
import { cleanPromptText } from './clean-prompt-text.ts';
import {
  agentPromptNames,
  type PromptName,
  type PromptVariant,
  promptCopyLimits,
  promptFileName,
  promptNames,
} from './prompt-names.ts';
import { namesIn, renderTemplate, type TemplateValues } from './render-template.ts';

interface TextOptions {
  agentId?: string;
  variant?: PromptVariant;
}

/** Says which wording stands for a prompt text: the agent's copy, else the company's, else the shipped standard. */
export class PromptTexts {
  readonly #standards = new Map<string, string>();
  /** The company's copies; empty for none. */
  readonly #own = new Map<PromptName, string>();
  /** By the path in the data folder. */
  readonly #files = new Map<string, OpenFile<string>>();

  constructor(private readonly services: Pick<Services, 'paths' | 'log' | 'texts' | 'rootWatcher'>) {}

  /** Copies are read as soon as they change, so that STATUS.md names an unusable one before any turn needs it. */
  watch(): () => void {
    const reread = (file?: string) => {
      this.invalidate(file);
      for (const name of promptNames) this.#companyCopy(name);
    };
    reread();
    return this.services.rootWatcher.register(dataEntries.prompts, ({ parts }) =>
      reread(parts?.length === 1 ? parts[0] : undefined),
    );
  }

  close(): void {
    for (const file of this.#files.values()) file.close();
  }

  resolve(name: PromptName, { agentId, variant }: TextOptions = {}): { text: string; level: TextLevel } {
    const hasAgentLevel = agentId !== undefined && agentPromptNames.includes(name) && isAgentFolderName(agentId);
    const agents = hasAgentLevel && this.#copy(name, agentId).read().value;
    if (agents) return { text: agents, level: 'agent' };
    const companys = this.#companyCopy(name);
    return companys
      ? { text: companys, level: 'company' }
      : { text: this.standardText(name, variant), level: 'standard' };
  }

  text(name: PromptName, options?: TextOptions): string {
    return this.resolve(name, options).text;
  }

  render(name: PromptName, values: TemplateValues, options?: TextOptions): string {
    return this.fill(name, this.text(name, options), values);
  }

  /** A text of the company's or an agent's may speak of templates of their own: "Dear {{customer}}". */
  fill(name: PromptName, text: string, values: TemplateValues): string {
    const standards = new Set([name, ...agentPromptNames].map((each) => this.standardText(each)));
    const names = new Set([...Object.keys(values), ...[...standards].flatMap(namesIn)]);
    return renderTemplate(text, values, (each) => names.has(each));
  }

  /** The shipped text, whatever the copies say; empty when there is none. */
  standardText(name: PromptName, variant?: PromptVariant): string {
    const path = copyLabel(promptFileName(name, variant));
    const text = this.#standards.get(path) ?? cleanPromptText(this.services.texts.standard(path)?.text ?? '');
    this.#standards.set(path, text);
    return text || (variant ? this.standardText(name) : '');
  }

  companyFile(name: PromptName): string {
    return join(this.services.paths.data, copyLabel(promptFileName(name)));
  }

  agentFile(name: PromptName, agentId: string): string | undefined {
    if (!isAgentFolderName(agentId)) return undefined;
    return join(this.services.paths.data, copyLabel(promptFileName(name), agentId));
  }

  /** Writes the company's or an agent's copy, or without a text removes it. An unusable file is kept beside it. */
  saveCopy(name: PromptName, text: string | undefined, agentId?: string): void {
    const { rootWatcher } = this.services;
    const file = agentId === undefined ? this.companyFile(name) : this.agentFile(name, agentId);
    if (!file) throw new OstrelError('bad_request', 'Invalid agent folder.');
    const copy = this.#copy(name, agentId);
    if (text === undefined) {
      copy.keepUnusable();
      rmSync(file, { force: true });
      rootWatcher.wrote(file);
    } else {
      copy.write(`${text}\n`, () => copy.keepUnusable());
    }
    copy.read();
    this.#own.delete(name);
  }

  /** Forgets the company's copy of that file name; without one, or with any other, all of them. */
  invalidate(file?: string): void {
    const name = promptNames.find((each) => promptFileName(each) === file?.toLowerCase());
    if (name) this.#own.delete(name);
    else this.#own.clear();
  }

  #companyCopy(name: PromptName): string {
    const text = this.#own.get(name) ?? this.#copy(name).read().value;
    this.#own.set(name, text);
    return text;
  }

  #copy(name: PromptName, agentId?: string): OpenFile<string> {
    const { paths, log, rootWatcher } = this.services;
    const label = copyLabel(promptFileName(name), agentId);
    const copy =
      this.#files.get(label) ??
      new OpenFile({
        file: join(paths.data, label),
        label,
        limits: promptCopyLimits,
        empty: '',
        parse(written) {
          const text = cleanPromptText(written);
          return { value: name === 'standard' ? withHowIWork(text) : text };
        },
        log,
        writes: rootWatcher,
      });
    this.#files.set(label, copy);
    return copy;
  }
}

function copyLabel(file: string, agentId?: string): string {
  return `${agentId === undefined ? '' : `${dataEntries.agents}/${agentId}/`}${dataEntries.prompts}/${file}`;
}
