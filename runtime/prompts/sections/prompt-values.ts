import type { Agent } from '../../../common/records/agent.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { Services } from '../../services.ts';
import type { TemplateValues } from '../texts/render-template.ts';

/** The values that an agent's prompt texts are rendered with. */
export function promptValues(_services: Services, _agent: Agent): TemplateValues {
  return refuseNotBuilt('promptValues');
}
