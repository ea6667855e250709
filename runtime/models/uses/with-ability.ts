import type { ModelUse } from '../../../common/models/model-uses.ts';
import type { Ability, AbilityId } from '../../../common/records/ability.ts';
import type { Resolution } from './model-uses-report.ts';

const abilityOfUse: Partial<Record<ModelUse, AbilityId>> = {
  stt: 'hear-speech',
  tts: 'speak',
  speech: 'speak',
  image: 'make-images',
  music: 'make-music',
  sound: 'make-sounds',
  video: 'make-video',
};

/** A use takes its state and its advice from its ability, unless what the person picked is what runs. */
export function withAbility(use: ModelUse, stored: string, resolution: Resolution, abilities: Ability[]): Resolution {
  const { kind, gone } = resolution;
  const ability = abilities.find(({ id }) => id === abilityOfUse[use]);
  const stands =
    kind === 'off' || (kind === 'model' && stored !== 'auto' && !gone) || (use === 'stt' && kind === 'plan');
  if (!ability || stands) return resolution;
  const { state, action = resolution.action, note } = ability;
  return { ...resolution, state, action, note: resolution.note ?? note };
}
