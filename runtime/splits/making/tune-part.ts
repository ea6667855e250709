import type { SplitPart } from '../../../common/records/split.ts';
import type { Services } from '../../services.ts';
import { readEffort, readModel, readTemperature } from './part-fields.ts';

/** What is named is changed; an empty value gives the part back to its origin's. */
export interface PartChanges {
  model?: unknown;
  effort?: unknown;
  temperature?: unknown;
}

export function tunedFields(services: Services, { idx }: SplitPart, changes: PartChanges): Partial<SplitPart> {
  const part = `Part #${idx}`;
  const { model, effort, temperature } = changes;
  return {
    ...('model' in changes && { model: readModel(services, part, model) }),
    ...('effort' in changes && { effort: readEffort(part, effort) }),
    ...('temperature' in changes && {
      temperature: readTemperature(part, temperature === '' ? undefined : temperature),
    }),
  };
}
