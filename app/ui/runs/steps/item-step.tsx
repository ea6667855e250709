import { createContext } from 'preact';
import { useContext } from 'preact/hooks';
import { withBlockWords } from '../../../../common/blocks/message/block-words.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asText, trimmed } from '../../../../common/json.ts';
import type { RunItem } from '../../../../common/records/run.ts';
import { firstLine } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { linePreview } from '../../data/lines/line-preview.ts';
import { DataBlock, dataText } from './data-block.tsx';
import { Step } from './step.tsx';

/** Whether answers start open. */
export const answersOpenContext = createContext(false);

/** What the app itself noted in a run, by the field that marks the note. */
const systemLabels = {
  steered: 'New messages came in',
  told: 'Tamsel gave it a note',
  failover: 'Went on with another model',
  modelSet: 'Changed its model',
  compacted: 'Shortened its context',
  checkpoint: 'Wrote a hand-over',
  sessionRenewed: 'Started a new session',
  sessionDropped: 'Its session had ended',
  traceAsText: 'Read its earlier steps as text',
  stalled: 'The model went quiet',
  released: 'Put the work back',
  chatOut: 'A note on its messages',
  decision: 'Asked for a decision',
};

export function ItemStep({ item, live }: { item: RunItem; live: boolean }) {
  const { kind, name, data, effectStatus } = item;
  if (kind === 'note' && data.commentary === true) return <p class="commentary">{asText(data.text)}</p>;
  if (kind === 'note' && data.answer === true) return <AnswerStep data={data} />;
  if (kind === 'reasoning')
    return <ReasoningStep summary={asText(data.summary)} thinking={live && data.live === true} />;
  if (kind === 'plan') return <PlanStep steps={Array.isArray(data.steps) ? data.steps : []} />;
  const details = () => <DataBlock label="Details" value={data} />;
  if (kind === 'error')
    return (
      <Step icon="warning-circle" look="failed" target={linePreview(asText(data.message) || dataText(data, 300), 200)}>
        {details}
      </Step>
    );
  const label = Object.entries(systemLabels).find(([field]) => field in data)?.[1];
  return (
    <Step
      icon="info"
      look={label !== undefined && 'system'}
      target={label ?? name ?? kind}
      mark={effectStatus !== 'none' && effectStatus}
    >
      {details}
    </Step>
  );
}

function AnswerStep({ data: { visibility, text } }: { data: JsonObject }) {
  const internal = visibility === 'internal';
  const posted = visibility === 'silent' || visibility === 'quiet' ? 'Posted quietly' : 'Posted';
  return (
    <Step
      icon={internal ? 'eye-slash' : 'chat-text'}
      verb="Answer"
      target={`· ${internal ? 'Kept internal' : posted}`}
      startsOpen={useContext(answersOpenContext)}
    >
      {() => <p>{withBlockWords(asText(text))}</p>}
    </Step>
  );
}

function ReasoningStep({ summary, thinking }: { summary: string; thinking: boolean }) {
  const paragraph = (text: string, index: number) => {
    const plain = text.replaceAll('**', '');
    return <p key={index}>{text === `**${plain}**` ? <b>{plain}</b> : plain}</p>;
  };
  return (
    <Step icon="brain" verb={thinking ? 'Thinking' : 'Thought'} target={`· ${linePreview(firstLine(summary.trim()))}`}>
      {() => presentTexts(summary.split(/\n\s*\n/).map(trimmed)).map(paragraph)}
    </Step>
  );
}

function PlanStep({ steps }: { steps: unknown[] }) {
  const isDone = (step: unknown) => asObject(step).status === 'done';
  return (
    <Step icon="list-checks" verb="Plan" target={`· ${steps.filter(isDone).length} of ${steps.length} done`}>
      {() => (
        <ol>
          {steps.map((step, index) => (
            <li key={index} class={isDone(step) ? 'muted' : undefined}>
              {asText(step) || asText(asObject(step).text) || dataText(step, 200)}
            </li>
          ))}
        </ol>
      )}
    </Step>
  );
}
