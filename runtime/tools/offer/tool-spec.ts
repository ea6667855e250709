import type { ToolSpec } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import type { ToolDefinition } from '../tool-definition.ts';

/** A tool as a model is shown it: with what works on this PC, and without `device` while there is no other one. */
export function toolSpec(services: Services, { name, description, onlyHere, inputSchema }: ToolDefinition): ToolSpec {
  const { device, ...rest } = inputSchema.properties ?? {};
  const hasOthers = !device || services.pcs.linked().length > 0;
  return {
    name,
    description: [description, onlyHere?.(services)].filter(Boolean).join(' '),
    inputSchema: hasOthers ? inputSchema : { ...inputSchema, properties: rest },
  };
}
