import { SignalMap } from '../../../data/signal-map.ts';
import type { EditorForm } from './agent-patch.ts';

export interface OpenForm {
  /** As it was opened. */
  opened: EditorForm;
  form: EditorForm;
}

/** By agent. A form outlives its view, so a look at another agent loses nothing. */
export const openForms = new SignalMap<OpenForm>();
