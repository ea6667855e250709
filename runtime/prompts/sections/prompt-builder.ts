import { atOnce, type Turns } from '../../../machine/in-turns.ts';
import type { Services } from '../../services.ts';
import { buildSystemSections } from './build-system-sections.ts';
import { joinSections, type Prompt, type PromptRequest } from './prompt.ts';
import { volatileSections } from './volatile/volatile-sections.ts';

/** Writes an agent's system prompt for one turn. */
export class PromptBuilder {
  constructor(private readonly services: Services) {}

  prompt(request: PromptRequest): Prompt {
    return atOnce(this.inSections(request));
  }

  /** What the sections tell of may change between two of them. */
  *inSections(request: PromptRequest): Turns<Prompt> {
    const stableSections = buildSystemSections(this.services, request);
    yield;
    const sections = yield* volatileSections(this.services, request);
    return { stable: joinSections(stableSections), stableSections, volatile: joinSections(sections), sections };
  }
}
