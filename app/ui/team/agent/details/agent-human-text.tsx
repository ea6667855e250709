import { useEffect, useRef } from 'preact/hooks';
import { humanTextMax } from '../../../../../common/records/agent-folder-info.ts';
import { TextAreaInput } from '../../../controls/fields/text-field.tsx';
import { useLatest } from '../../../controls/hooks/use-latest.ts';
import { keepsBothText, useTypedText } from '../../../controls/hooks/use-typed-text.ts';
import { Group } from '../../../controls/layout/group.tsx';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { rpc } from '../../../foundation/link/rpc.ts';

interface AgentHumanTextProps {
  agentId: string;
  text: string;
  readOnly: boolean;
  onSaved(text: string): void;
}

const note =
  'Near the end of its instructions; your lines for every agent (Settings › Security) come last. Updates never change it.';

/** Saved when the person leaves the field, or the page. */
export function AgentHumanText({ agentId, text, readOnly, onSaved }: AgentHumanTextProps) {
  const field = useTypedText(`from-you:${agentId}`, text);
  const sending = useRef<string | undefined>(undefined);

  async function save(): Promise<void> {
    const { value, base } = field;
    if (readOnly || value === sending.current || value.length > humanTextMax) return;
    if (value.trim() === text.trim()) return field.discard();
    sending.current = value;
    const saved = await runOrNotify(
      () => rpc.call('agents.setHuman', { agentId, text: value, over: base }),
      'Could not save the text',
    );
    sending.current = undefined;
    if (!saved) return;
    onSaved(saved.human);
    field.settle(value, saved.human);
  }

  const latestSave = useLatest(save);
  useEffect(() => () => void latestSave.current(), []);

  return (
    <Group label="From you" title="From you">
      <TextAreaInput
        aria-label="From you"
        rows={4}
        maxChars={humanTextMax}
        placeholder="What this agent should always know from you"
        readOnly={readOnly}
        value={field.value}
        onChange={field.type}
        onBlur={save}
      />
      {field.overtaken && (
        <small role="status" class="toned tone-warn">
          {keepsBothText}
        </small>
      )}
      <small>{note}</small>
    </Group>
  );
}
