import type { LiveCallState } from '../../../../common/records/call.ts';
import { Button } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { CountedText } from '../../controls/counted-text.tsx';
import { settingsValue } from '../../data/settings.ts';
import { canCall } from '../../foundation/link/session.ts';
import { talkNotes } from '../enter/talk-notes.ts';
import { captionLines } from '../labels/call-phase.ts';
import { continueWord, stopBanner } from '../labels/call-stop.ts';
import { resumeCall } from '../state/call-actions.ts';

/** What was said last, and what a stop word has put on hold. */
export function Captions({ state }: { state: LiveCallState }) {
  const { calls, profile } = settingsValue.value ?? {};
  const banner = stopBanner(state, continueWord(calls?.resumeWords, profile?.language || undefined));
  const isRinging = state.people.some((person) => person.state === 'ringing');
  const { hint, silent } = talkNotes(state.conversationId, isRinging);
  const lines = captionLines(state.caption, banner ? 2 : 3);
  return (
    <div class="call-captions" aria-live="polite">
      {banner && (
        <div class="callout tone-error" role="alert">
          <span class="grow">{banner}</span>
          {canCall('calls.resume') && (
            <Button variant="primary" onClick={() => resumeCall(state.callId)}>
              Continue
            </Button>
          )}
        </div>
      )}
      {silent && (
        <small role="status">
          <CountedText text={silent} />
        </small>
      )}
      {lines.length > 0 && (
        <div class="said" aria-live="off">
          {lines.map(({ key, name, side, heard, unheard, partial }) => (
            <p key={key} class={classes(side, partial && 'partial')}>
              <b>{name}:</b> “{heard}
              {unheard && <i>{unheard}</i>}”
            </p>
          ))}
        </div>
      )}
      {hint && <small role="status">{hint}</small>}
    </div>
  );
}
