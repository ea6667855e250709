import { atOnce, type Turns } from '../../../machine/in-turns.ts';
import type { Services } from '../../services.ts';
import { lackedTools } from '../../tools/offer/lacked-tools.ts';
import { toolSpec } from '../../tools/offer/tool-spec.ts';
import { buildSystemSections } from './build-system-sections.ts';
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
    const sections = yield* volatileSections(this.services, request);
    const lacked = lackedSection(this.services, request, [...stableSections, ...sections]);
    if (lacked) sections.push({ name: 'lacked', text: lacked });
    return { stable: joinSections(stableSections), stableSections, volatile: joinSections(sections), sections };
  }
}

/** Of what the prompt and the descriptions of the offered tools name. */
function lackedSection(services: Services, request: PromptRequest, sections: readonly SystemSection[]): string {
  const { mode, runId, direct = [] } = request;
  const specs = direct.flatMap((name) => services.tools.get(name) ?? []).map((tool) => toolSpec(services, tool));
  const text = [...sections.map((section) => section.text), JSON.stringify(specs)].join('\n');
  const lacked = lackedTools(text, { services, mode: mode.key, runId });
  return lacked ? `## Tools that I lack\n${lacked}` : '';
}
