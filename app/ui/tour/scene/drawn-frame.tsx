import { AppMark } from '../../controls/app-mark.tsx';
import { Avatar } from '../../controls/avatars/avatar.tsx';
import { classes } from '../../controls/classes.ts';
import type { Rect, TourLayout } from '../film/tour-layout.ts';
import type { TourState } from '../film/tour-state.ts';
import { Box, Cell } from './box.tsx';

export const agentName = 'Manager';

const chatRows = [
  [agentName, '10:42', 1],
  ['Launch plan', '09:15', 3],
  ['Bookkeeping', 'Mon', 2],
  ['Website', 'Mon', 4],
  ['Travel', 'Fri', 5],
  ['Ideas', 'Thu', 0],
] as const;

export function Face({ name, color }: { name: string; color: number }) {
  return <Avatar name={name} size={24} avatar={{ kind: 'initials', value: name.charAt(0), color }} />;
}

export function BubbleHandle({ at, faint }: { at: Rect; faint?: boolean }) {
  return (
    <Box at={at} class="handle" style={{ opacity: faint ? 0.35 : 0.68 }}>
      <AppMark size={at.w / 2} />
    </Box>
  );
}

export function DrawnPhone({ layout, state }: { layout: TourLayout; state: TourState }) {
  return (
    <>
      <Box at={{ x: 0, y: layout.header, w: layout.w, h: layout.h }} class="paper" />
      {state.handle.on ? (
        <BubbleHandle at={layout.handle} faint={state.out.on} />
      ) : (
        <Cell at={{ x: 8, y: 12 }} icon="arrow-left" />
      )}
      <Box at={{ x: 48, y: 16, h: 24 }} class="title">
        {state.handle.on ? (
          'Chats'
        ) : (
          <>
            <Face name={agentName} color={1} /> {agentName}
          </>
        )}
      </Box>
    </>
  );
}

export function DrawnDesktop({ layout: { w, h, header, handle }, state }: { layout: TourLayout; state: TourState }) {
  const sidebarX = state.handle.on ? handle.x + handle.w + 4 : 10;
  return (
    <>
      <Box at={{ x: 262, y: header, w, h }} class="paper" />
      {state.handle.on && <BubbleHandle at={handle} faint={state.out.on} />}
      <Cell at={{ x: sidebarX, y: 8 }} icon="sidebar-simple" />
      <Cell at={{ x: 10, y: 60 }} icon="list-checks" />
      <Cell at={{ x: 10, y: 100 }} icon="chat-circle" look="open" />
      <Cell at={{ x: 10, y: 140 }} icon="users-three" />
      <Cell at={{ x: 10, y: h - 48 }} icon="gear-six" />
      <Box at={{ x: Math.max(64, sidebarX + 38), y: 12, h: 24 }} class="title">
        Chats
      </Box>
      <Cell at={{ x: 220, y: 8 }} icon="plus" />
      {chatRows.map(([title, time, color], index) => (
        <Box
          key={title}
          at={{ x: 60, y: 56 + 40 * index, w: 194, h: 36 }}
          class={classes('line', index === 0 && 'open')}
        >
          <Face name={title} color={color} /> <span class="grow">{title}</span> <small>{time}</small>
        </Box>
      ))}
      <Box at={{ x: 278, y: 12, h: 24 }} class="title">
        <Face name={agentName} color={1} /> {agentName}
      </Box>
      {(['minus', 'app-window', 'x'] as const).map((icon, index) => (
        <Cell key={icon} at={{ x: w - 130 + 44 * index, y: 8 }} icon={icon} />
      ))}
    </>
  );
}
