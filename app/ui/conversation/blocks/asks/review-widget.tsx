import { useId, useLayoutEffect, useState } from 'preact/hooks';
import { attempt } from '../../../../../common/attempt.ts';
import { maxBodyLength } from '../../../../../common/chats/line-limits.ts';
import { asText } from '../../../../../common/json.ts';
import { parsePath, pathBaseName } from '../../../../../common/paths/pc-path.ts';
import { Button } from '../../../controls/button.tsx';
import { TextAreaInput } from '../../../controls/fields/text-field.tsx';
import { useDraftState } from '../../../controls/hooks/use-draft.ts';
import { Icon } from '../../../controls/icon.tsx';
import { InlineMarkdown } from '../../../controls/markdown/markdown-view.tsx';
import { writtenAround } from '../../../controls/written-around.ts';
import { isWebAddress, openLink } from '../../../foundation/addresses.ts';
import { visibleName } from '../../attachments/file-chip.tsx';
import { openPathLink } from '../../attachments/open-path-link.ts';
import { MediaFigure } from '../media/media-block.tsx';
import { isReviewMedia } from '../media/media-kinds.ts';
import type { WidgetProps } from './widget.ts';

const reviewChoices = ['Looks good', 'Needs changes'];

export function ReviewWidget({ block, draftKey, noteTyped, submit, busy, authorId }: WidgetProps<'review'>) {
  const verdicts = block.options ?? reviewChoices;
  const [note, changeNote] = useDraftState(`${draftKey}.note`, (draft) => asText(draft), noteTyped);
  const [chosen, setChosen] = useState<string>();
  const noteId = useId();
  useLayoutEffect(() => void (chosen && document.getElementById(noteId)?.focus()), [chosen]);
  const send = (verdict: string) => submit(note.trim() ? { verdict, note: note.trim() } : { verdict });
  return (
    <>
      {block.src && <ReviewPreview src={block.src} kind={block.kind} authorId={authorId} />}
      <InlineMarkdown text={block.question ?? ''} class="question" />
      {/* It goes with any verdict, so it is never sent unseen. */}
      {(chosen || note) && (
        <TextAreaInput
          id={noteId}
          aria-label="Note"
          placeholder="What should change?"
          maxChars={maxBodyLength}
          value={note}
          disabled={busy}
          onChange={(text) => changeNote(() => text)}
        />
      )}
      <div class="line wrap">
        {(chosen ? [chosen] : verdicts).map((verdict, place) => (
          <Button
            key={place}
            large
            variant={place === 0 ? 'primary' : 'secondary'}
            busy={busy && place === 0}
            disabled={busy || note.length > maxBodyLength}
            onClick={() => (place === 0 ? send(verdict) : setChosen(verdict))}
          >
            {verdict}
          </Button>
        ))}
        {chosen && (
          <Button key={1} large variant="ghost" disabled={busy} onClick={() => setChosen(undefined)}>
            Back
          </Button>
        )}
      </div>
    </>
  );
}

function ReviewPreview({ src, kind, authorId }: { src: string; kind?: string; authorId?: string }) {
  if (isReviewMedia(src, kind)) return <MediaFigure src={src} kind={kind} />;
  // The parsed form shows where an address with look-alike letters or a user name really leads.
  const address = isWebAddress(src) ? attempt(() => new URL(src)) : undefined;
  const name = address ? address.origin + address.pathname + address.search : visibleName(pathBaseName(src));
  const open = (event: Event) =>
    address ? openLink(src) : openPathLink(src, { ...writtenAround(event), ...(authorId && { author: authorId }) });
  return (
    <div class="line">
      <Icon name={address ? 'app-window' : 'file'} />
      <span class="grow" title={src}>
        {name}
      </span>
      {(address || parsePath(src)) && <Button onClick={open}>Open</Button>}
    </div>
  );
}
