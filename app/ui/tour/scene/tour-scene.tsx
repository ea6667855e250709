import type { Point, Rect, TourLayout } from '../film/tour-layout.ts';
import type { Tour, TourState } from '../film/tour-state.ts';
import { rippleMs } from '../film/tour-state.ts';
import { Box, Cell, fadeIn } from './box.tsx';
import { DrawnChat } from './drawn-chat.tsx';
import { BubbleHandle, DrawnDesktop, DrawnPhone } from './drawn-frame.tsx';
import { FeedbackPanel } from './feedback-panel.tsx';
import './tour-scene.css';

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
