import { type Fields, type ReadOf, toolSchema } from '../../common/fields/fields.ts';
import type { ToolDefinition, ToolNeeds } from './tool-definition.ts';

/**
 * A tool whose schema and argument types both come from `fields`. Its arguments pass the schema alone, with every
 * bound and no further keys; the fields' readers are not run.
 */
export function defineTool<F extends Fields>({
  fields,
  ...tool
}: Omit<ToolDefinition<NoInfer<ReadOf<F>>>, 'inputSchema' | 'needs'> & {
  fields: F;
  needs: SaidNeeds<NoInfer<ReadOf<F>>>;
}): ToolDefinition {
  return { ...tool, inputSchema: toolSchema(fields) } as ToolDefinition;
}

/** Nothing, or with the methods that do the same. */
type SaidNeeds<Args> = Record<string, never> | (ToolNeeds<Args> & Required<Pick<ToolNeeds<Args>, 'byOt'>>);
