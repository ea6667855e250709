import type { SetupAction } from './model-use-entry.ts';

export type AbilityId =
  | 'hear-speech'
  | 'hear-sounds'
  | 'see-images'
  | 'see-video'
  | 'use-web'
  | 'use-pc'
  | 'speak'
  | 'make-images'
  | 'make-music'
  | 'make-sounds'
  | 'make-video';

/** Something that the company can do beyond chatting, or could. */
export interface Ability {
  id: AbilityId;
  state: 'ready' | 'setup' | 'off';
  /** What does the work. */
  source?: string;
  action?: SetupAction;
  note?: string;
}
