import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorText, systemErrorCode } from '../../../common/errors.ts';
import type { Log } from '../../storage/log/log.ts';
import { renderTemplate, type TemplateValues } from './render-template.ts';

type PromptName =
  'identity' | 'standard' | 'company-how' | 'language' | 'skills' | 'onboarding' | 'subconscious' | 'router';

/** The shipped prompt texts. A company's or an agent's own copies of them are not read yet. */
export class PromptTexts {
  readonly #standards = new Map<PromptName, string>();

  constructor(
    private readonly folder: string,
    private readonly log: Log,
  ) {}

  /** Empty when no such text is shipped. */
  standardText(name: PromptName): string {
    const text = this.#standards.get(name) ?? cleanPromptText(this.#read(`${name}.md`));
    this.#standards.set(name, text);
    return text;
  }

  render(name: PromptName, values: TemplateValues): string {
    return renderTemplate(this.standardText(name), values);
  }

  #read(file: string): string {
    try {
      return readFileSync(join(this.folder, file), 'utf8');
    } catch (error) {
      if (systemErrorCode(error) !== 'ENOENT') this.log.warn('prompt unreadable', { file, error: errorText(error) });
      return '';
    }
  }
}

/** Comments are notes for whoever edits the file; they never reach a model. */
function cleanPromptText(text: string): string {
  return text
    .replace(/\r\n?/g, '\n')
    .replace(/<!--.*?-->/gs, '')
    .trim();
}
