import { Icon } from '../../controls/icon.tsx';
import type { TourLayout } from '../film/tour-layout.ts';
import { Box } from './box.tsx';
import { agentName, Face } from './drawn-frame.tsx';

/** `t` moves the typing dots. */
export function DrawnChat({ layout, t }: { layout: TourLayout; t: number }) {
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
