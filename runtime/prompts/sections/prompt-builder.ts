import type { Services } from '../../services.ts';
import { buildSystemSections } from './build-system-sections.ts';
import { joinSections, type Prompt, type PromptRequest } from './prompt.ts';
import { volatileSections } from './volatile/volatile-sections.ts';

/** Writes an agent's system prompt for one turn. */
export class PromptBuilder {
  constructor(private readonly services: Services) {}

  prompt(request: PromptRequest): Prompt {
    const stableSections = buildSystemSections(this.services, request);
    const sections = volatileSections(this.services, request);
    return { stable: joinSections(stableSections), stableSections, volatile: joinSections(sections), sections };
  }
}
