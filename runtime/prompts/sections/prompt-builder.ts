import type { Services } from '../../services.ts';
import { volatileSections } from '../../turns/input/volatile-sections.ts';
import { buildSystemSections } from './build-system-sections.ts';
import { joinSections, type Prompt, type PromptRequest } from './prompt.ts';

/** Writes an agent's system prompt for one turn. It keeps nothing and writes nothing. */
export class PromptBuilder {
  constructor(private readonly services: Services) {}

  prompt(request: PromptRequest): Prompt {
    const stableSections = buildSystemSections(this.services, request);
    const sections = volatileSections(this.services, request).map(({ key, text }) => ({ name: key, text }));
    return { stable: joinSections(stableSections), stableSections, volatile: joinSections(sections), sections };
  }
}
