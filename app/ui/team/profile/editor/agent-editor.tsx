import './agent-editor.css';
import { useEffect, useLayoutEffect, useRef } from 'preact/hooks';
import type { VoiceSample } from '../../../../../common/methods/agents.ts';
import { voicesForAccounts } from '../../../../../common/models/realtime-voices.ts';
import { instructionsMax } from '../../../../../common/org/instruction-sections.ts';
import type { Agent } from '../../../../../common/records/agent.ts';
import { maxAgentName, maxAgentRole } from '../../../../../common/written-limits.ts';
import { Button } from '../../../controls/button.tsx';
import { Callout } from '../../../controls/callout.tsx';
import { Field } from '../../../controls/fields/field.tsx';
import { TextArea, TextField } from '../../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { Fold } from '../../../controls/layout/fold.tsx';
import { closestTo } from '../../../controls/listen.ts';
import { Select } from '../../../controls/select/select.tsx';
import { playAlone } from '../../../conversation/attachments/playing-audio.ts';
import { bytesOfBase64 } from '../../../data/files/base64.ts';
import { accountList } from '../../../data/models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { putAgent } from '../../menus/change-agent.ts';
import { AvatarPicker } from './avatar-picker.tsx';
import { agentPatch, type EditorForm, type OpenForm, openForms } from './editor-form.ts';
import { spansProviders, voiceOptions } from './voice-options.ts';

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

function VoicePicker({ value, onChange }: { value: string; onChange(voice: string): void }) {
  const offered = voicesForAccounts(accountList.value);
  const [loading, run] = useBusyAction();
  const play = useSamplePlayer();
  const elsewhere = spansProviders(offered) ? ' On the other provider it sounds like the nearest voice there.' : '';
  const playSample = () =>
    run(async () => play(await rpc.call('agents.voiceSample', { voice: value })), 'Could not play the voice');
  return (
    <Field label="Voice" hint={`The voice in calls and in speech files.${elsewhere}`}>
      {({ id }) => (
        <div class="voice">
          <Select
            id={id}
            label="Voice"
            placeholder="Not chosen yet"
            value={value}
            options={voiceOptions(offered, value)}
            onChange={onChange}
          />
          <Button large icon="play" aria-label="Play this voice" disabled={!value} busy={loading} onClick={playSample}>
            Play
          </Button>
        </div>
      )}
    </Field>
  );
}

/** Plays one sample at a time, and none once the view has gone. */
function useSamplePlayer(): (sample: VoiceSample) => Promise<void> {
  const player = useRef<{ sound?: HTMLAudioElement; gone?: true }>({}).current;

  function release(): void {
    player.sound?.pause();
    if (player.sound) URL.revokeObjectURL(player.sound.src);
  }

  useEffect(
    () => () => {
      player.gone = true;
      release();
    },
    [],
  );

  return async ({ audio, mime }) => {
    if (player.gone) return;
    release();
    player.sound = new Audio(URL.createObjectURL(new Blob([bytesOfBase64(audio)], { type: mime })));
    player.sound.onended = release;
    playAlone(player.sound);
    await player.sound.play();
  };
}
