import { byteSizeText } from '../../../../common/sizes.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { RemovableChip } from '../../controls/chip.tsx';
import { Checkbox } from '../../controls/choices/checkbox.tsx';
import { changeFeedback, type FeedbackDraft } from '../report/feedback-draft.ts';

export function AttachedFiles({ draft, busy }: { draft: FeedbackDraft; busy: boolean }) {
  const { files, diagnostics, withDiagnostics } = draft;
  return (
    <>
      {files.map(({ id, name, size }) => (
        <span key={id} title={`${name} · ${byteSizeText(size)} – sent as it is. Secrets in it are not masked.`}>
          <RemovableChip
            icon="paperclip"
            removeLabel={`Remove ${name}`}
            disabled={busy}
            onRemove={() => changeFeedback({ files: files.filter((file) => file.id !== id) })}
          >
            {name} <span class="count">{byteSizeText(size)}</span>
          </RemovableChip>
        </span>
      ))}
      {diagnostics && (
        <span title={firstChars(diagnostics, 600)}>
          <Checkbox
            label="Crash report attached"
            checked={withDiagnostics}
            disabled={busy}
            onChange={(on) => changeFeedback({ withDiagnostics: on })}
          />
        </span>
      )}
    </>
  );
}
