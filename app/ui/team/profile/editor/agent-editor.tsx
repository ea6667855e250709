import { useLayoutEffect, useRef } from 'preact/hooks';
import { instructionsMax } from '../../../../../common/org/instruction-sections.ts';
import type { Agent } from '../../../../../common/records/agent.ts';
import { maxAgentName, maxAgentRole } from '../../../../../common/written-limits.ts';
import { Button } from '../../../controls/button.tsx';
import { Callout } from '../../../controls/callout.tsx';
import { TextArea, TextField } from '../../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { Fold } from '../../../controls/layout/fold.tsx';
import { closestTo } from '../../../controls/listen.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { putAgent } from '../../menus/change-agent.ts';
import { AvatarPicker } from './avatar-picker.tsx';
import { agentPatch, type EditorForm, type OpenForm, openForms } from './editor-form.ts';
import { VoicePicker } from './voice-picker.tsx';
import './agent-editor.css';

interface AgentEditorProps {
  agent: Agent;
  edited: OpenForm;
  /** As they are now, once they are known; the form keeps those it was opened with. */
  instructions: string | undefined;
  onFailed(): void;
  onDone(savedInstructions?: string): void;
}

export function AgentEditor({ agent, edited, instructions, onFailed, onDone }: AgentEditorProps) {
  const { opened, form } = edited;
  const [saving, run] = useBusyAction();
  const element = useRef<HTMLFormElement>(null);
  function change(part: Partial<EditorForm>, from?: EditorForm): void {
    const now = openForms.peek(agent.id);
    // An image may be ready only after the form has closed.
    if (now) openForms.set(agent.id, { opened: from ?? now.opened, form: { ...now.form, ...part } });
  }
  const patch = agentPatch(agent, opened, form);
  const named = form.name.trim() !== '';
  const changed = Object.keys(patch).length > 0;
  useLayoutEffect(() => element.current?.querySelector<HTMLElement>('[aria-checked=true]')?.focus(), []);

  async function save(event: Event): Promise<void> {
    event.preventDefault();
    if (!named || saving) return;
    if (!changed) return onDone();
    const base = { instructions: opened.instructions };
    const saved = await run(
      () => rpc.call('agents.update', { id: agent.id, patch, base }).then(putAgent),
      'Could not save',
    );
    if (saved) onDone(patch.instructions ?? undefined);
    else onFailed();
  }

  function goOnWith(text: string, instructions: string): void {
    change({ instructions: text }, { ...opened, instructions });
    element.current?.querySelector('textarea')?.focus();
  }

  return (
    <form
      ref={element}
      class="agent-editor"
      aria-label={`Edit ${agent.name}`}
      onSubmit={save}
      // With Save disabled, the browser would not submit.
      onKeyDown={(event) => event.key === 'Enter' && closestTo(event, 'input') && save(event)}
    >
      <AvatarPicker agent={agent} name={form.name} value={form.avatar} onChange={(avatar) => change({ avatar })} />
      <div class="pair">
        <TextField
          label="Name"
          required
          maxChars={maxAgentName}
          value={form.name}
          onChange={(name) => change({ name })}
        />
        <TextField label="Role" maxChars={maxAgentRole} value={form.role} onChange={(role) => change({ role })} />
      </div>
      <VoicePicker value={form.voice} onChange={(voice) => change({ voice })} />
      <TextArea
        label="Instructions"
        hint="Saved in SYSTEM.md in its agent folder."
        rows={8}
        maxChars={instructionsMax}
        value={form.instructions}
        onChange={(text) => change({ instructions: text })}
      />
      {!saving && instructions !== undefined && ![opened, form].some((one) => one.instructions === instructions) && (
        <Callout tone="warn">
          <p role="status">The instructions changed while you were editing.</p>
          <Fold label="The new text">
            <pre>{instructions}</pre>
          </Fold>
          <div class="line wrap">
            <Button onClick={() => goOnWith(instructions, instructions)}>Load the new text</Button>
            <Button onClick={() => goOnWith(form.instructions, instructions)}>Keep mine</Button>
          </div>
        </Callout>
      )}
      <div class="buttons">
        <Button large onClick={() => onDone()}>
          Cancel
        </Button>
        <Button large type="submit" variant="primary" busy={saving} disabled={!named || !changed}>
          Save
        </Button>
      </div>
    </form>
  );
}
