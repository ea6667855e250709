import { classes } from '../../controls/classes.ts';
import { Icon } from '../../controls/icon.tsx';
import type { TourLayout } from '../film/tour-layout.ts';
import { spokenWords } from '../film/tour-script.ts';
import type { TourState } from '../film/tour-state.ts';
import { Box, Cell, fadeIn } from './box.tsx';

export function FeedbackPanel({ layout, state }: { layout: TourLayout; state: TourState }) {
  const { dock, close, mic, send } = layout;
  const opacity = fadeIn(state.frozen.age, 140);
  const look = (control: TourState['hot']) => (state.hot === control ? (state.pressed ? 'down' : 'hot') : undefined);
  const top = close.y - 44;
  const fieldX = close.x + close.w + 6;
  return (
    <Box at={{ x: 0, y: (1 - opacity) * 8, w: layout.w }} style={{ opacity }}>
      <Box at={{ x: dock.x, y: top, w: dock.w, h: layout.h - dock.bottom - top }} class="framed lifted" />
      <Box at={{ x: close.x, y: top + 8, h: 28 }} class="line">
        <Icon name="check-circle" /> Screenshot <Icon name="arrow-counter-clockwise" />
      </Box>
      <Cell at={close} icon="arrow-down" look={look('close')} />
      <Box at={{ x: fieldX, y: close.y, w: send.x - fieldX - 8, h: close.h }} class="framed spoken">
        <SpokenWords count={state.words} />
      </Box>
      <Box at={mic} class={classes('cell', state.listen.on ? 'primary' : look('mic'))}>
        {state.busy.on ? (
          <i class="turning" style={{ rotate: `${state.busy.age * 0.6}deg` }} />
        ) : (
          <Icon name={state.listen.on ? 'stop' : 'microphone'} />
        )}
      </Box>
      <Box at={send} class={classes('cell primary', look('send'))}>
        Send
      </Box>
      <Box at={{ x: close.x, y: close.y + close.h + 8, w: dock.w - 24 }} class="note">
        Text, the screenshot you keep, and app/device details are sent encrypted to Falwick Lab. <u>Feedback privacy</u>
      </Box>
    </Box>
  );
}

/** The fraction of `count` is how far the last word has faded in. */
function SpokenWords({ count }: { count: number }) {
  if (count === 0) return <small>What happened, or what would you like?</small>;
  const due = Math.ceil(count);
  return (
    <span>
      {spokenWords.slice(0, due - 1).join(' ')}{' '}
      <span style={{ opacity: 1 - (due - count) }}>{spokenWords[due - 1]}</span>
      {count < spokenWords.length && '|'}
    </span>
  );
}
