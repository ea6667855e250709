import './tour-scene.css';
import { classes } from '../../controls/classes.ts';
import { Icon } from '../../controls/icon.tsx';
import type { Point, Rect, TourLayout } from '../film/tour-layout.ts';
import { spokenWords } from '../film/tour-script.ts';
import { rippleMs, type Tour, type TourState } from '../film/tour-state.ts';
import { Box, Cell, fadeIn } from './box.tsx';
import { agentName, BubbleHandle, DrawnDesktop, DrawnPhone, Face } from './drawn-frame.tsx';

/** One frame of the film: a picture of the app, of which nothing reacts. */
export function TourScene({
  tour: { layout, paintPath },
  state,
  scale,
}: {
  tour: Tour;
  state: TourState;
  scale: number;
}) {
  const { w, h, tip, status } = layout;
  const { frozen, sent, bubble, paintTip } = state;
  const Frame = layout.variant === 'phone' ? DrawnPhone : DrawnDesktop;
  const ink = [...paintPath.slice(0, state.paint), ...(paintTip ? [paintTip] : [])];
  const sentShare = fadeIn(sent.age, 140);
  return (
    <div class="tour-scene" aria-hidden="true" style={{ width: `${w}px`, height: `${h}px`, scale: String(scale) }}>
      <Frame layout={layout} state={state} />
      <DrawnChat layout={layout} t={frozen.on ? state.t - frozen.age : state.t} />
      <Cell at={layout.workspace} icon="browsers" look={state.hot === 'workspace' ? 'hot' : undefined} />
      <Cell at={layout.cell} icon="megaphone" look={feedbackLook(state)} />
      {tip && state.tip.on && !frozen.on && (
        <Box at={tip} class="tip" style={{ opacity: fadeIn(state.tip.age, 160) }}>
          Feedback – Ctrl+Shift+F, hold to talk
        </Box>
      )}
      {frozen.on && (
        <>
          <svg class="box ink" width={w} height={h} aria-hidden="true">
            <polyline points={ink.map(({ x, y }) => `${x},${y}`).join(' ')} />
          </svg>
          <Box at={{ x: 0, y: 0, w, h }} class="flash" style={{ opacity: 0.6 * (1 - fadeIn(frozen.age, 320)) }} />
          <FeedbackPanel layout={layout} state={state} />
        </>
      )}
      {sent.on && (
        <Box
          at={{ ...status, y: status.y - 4 * (1 - sentShare) }}
          class="framed lifted line"
          style={{ opacity: sentShare }}
        >
          Feedback sent · No. 4F7K2Q9M
        </Box>
      )}
      {bubble && <BubbleHandle at={around(bubble, 40)} />}
      <DrawnPointer layout={layout} state={state} />
    </div>
  );
}

function feedbackLook({ hot, pressed, frozen }: TourState): string | undefined {
  if (hot === 'cell' && pressed) return 'down';
  if (frozen.on) return 'open';
  return hot === 'cell' ? 'hot' : undefined;
}

function DrawnPointer({ layout, state: { pointer, pressed, ripple } }: { layout: TourLayout; state: TourState }) {
  const spread = (ripple?.age ?? 0) / rippleMs;
  const arrowScale = (layout.pointer / 54) * (pressed ? 0.9 : 1);
  return (
    <>
      {ripple && (
        <Box
          at={around(ripple, 64)}
          class="ripple"
          style={{ opacity: 0.55 * (1 - spread), scale: String(0.3 + 0.7 * spread) }}
        />
      )}
      {layout.variant === 'phone' ? (
        <Box at={around(pointer, layout.pointer)} class="finger" style={{ scale: pressed ? '0.86' : '1' }} />
      ) : (
        <Box at={pointer} class="arrow" style={{ scale: String(arrowScale) }}>
          <svg width={38} height={54} aria-hidden="true">
            <path d="M2 2v42l11-10 8 18 8-4-8-17h14z" />
          </svg>
        </Box>
      )}
    </>
  );
}

function around({ x, y }: Point, size: number): Rect {
  return { x: x - size / 2, y: y - size / 2, w: size, h: size };
}

/** `t` moves the typing dots. */
function DrawnChat({ layout, t }: { layout: TourLayout; t: number }) {
  const { question, agent, answer, email, phone } = layout;
  return (
    <>
      <div
        class="box question"
        style={{
          right: `${question.right}px`,
          top: `${question.top}px`,
          width: question.width && `${question.width}px`,
        }}
      >
        Please book a call with Jordan Lee next week.
      </div>
      <Box at={{ ...agent, h: 24 }} class="title">
        <Face name={agentName} color={1} /> {agentName} <small>10:42</small>
      </Box>
      <Box at={answer}>Done – the call is booked for Tuesday at 10:00.</Box>
      <Box at={layout.card} class="framed" />
      <Box at={{ x: email.x, y: email.y - 20 }} class="title">
        Jordan Lee
      </Box>
      <Box at={{ x: email.x, y: email.y - 1 }}>jordan@example.com</Box>
      <Box at={{ x: phone.x, y: phone.y - 1 }}>+1 555 0134</Box>
      <Box at={layout.calendarLine}>The meeting is in your calendar too.</Box>
      <Box at={layout.calendar} class="framed calendar">
        <p>
          <b>Google Calendar</b> <small>Connected</small>
        </p>
        <p>
          {['Mon', 'Tue', 'Wed', 'Thu', 'Fri'].map((day) => (
            <small key={day}>{day}</small>
          ))}
        </p>
        <small>No events this week</small>
      </Box>
      <Box at={layout.typing} class="dots">
        {[0, 1, 2].map((dot) => (
          <i key={dot} style={{ opacity: 0.3 + 0.7 * Math.max(0, Math.sin(t / 170 - 0.9 * dot)) }} />
        ))}
      </Box>
      <Box at={layout.composer} class="framed line">
        <Icon name="plus" /> <small class="grow">Message {agentName}</small> <Icon name="microphone" />{' '}
        <Icon name="arrow-up" />
      </Box>
    </>
  );
}

function FeedbackPanel({ layout, state }: { layout: TourLayout; state: TourState }) {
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
