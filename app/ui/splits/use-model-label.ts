import { computed } from '@preact/signals';
import { useMemo } from 'preact/hooks';
import type { SplitPartView } from '../../../common/records/split.ts';
import { modelName } from '../data/models.ts';
import { liveRuns } from '../data/organisation.ts';
import { runOfSplit } from '../data/splits/split.ts';
import { modelChipText } from '../data/splits/split-texts.ts';

/** As a text, so that a turn's progress draws no part again. */
export function useModelLabel(part: SplitPartView): string {
  return useMemo(() => computed(() => modelChipText(part, modelName, runOfSplit(liveRuns.value, part.id))), [part])
    .value;
}
