import { atOnce, type Turns } from '../../../machine/in-turns.ts';
import type { Services } from '../../services.ts';
import { toolSpec } from '../../tools/offer/tool-spec.ts';
import { buildSystemSections } from './build-system-sections.ts';
import { withLacked } from './lacked-section.ts';
import { joinSections, type Prompt, type PromptRequest, type SystemSection } from './prompt.ts';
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
    const own = yield* volatileSections(this.services, request);
    const { mode, runId } = request;
    const text = textWithTools(this.services, request, [...stableSections, ...own]);
    const sections = withLacked(own, text, { services: this.services, mode: mode.key, runId });
    return { stable: joinSections(stableSections), stableSections, volatile: joinSections(sections), sections };
  }
}

/** The prompt and the descriptions of the offered tools. */
function textWithTools(services: Services, { direct = [] }: PromptRequest, sections: readonly SystemSection[]): string {
  const specs = direct.flatMap((name) => services.tools.get(name) ?? []).map((tool) => toolSpec(services, tool));
  return [...sections.map((section) => section.text), JSON.stringify(specs)].join('\n');
}
