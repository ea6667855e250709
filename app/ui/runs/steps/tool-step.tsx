import { asObject, asText } from '../../../../common/json.ts';
import { countOf, cutText } from '../../../../common/text/cut-text.ts';
import type { RunEntry } from '../run-steps.ts';
import { type ChangedFile, changedFiles } from './changed-files.ts';
import { DataBlock } from './data-block.tsx';
import { Step } from './step.tsx';
import { stepOfCall, toolStepIcons } from './step-of-call.ts';

export function ToolStep({ entry: { item, result }, live }: { entry: RunEntry; live: boolean }) {
  const { name, effectStatus } = item;
  const { ok, preview, summary, output } = result?.data ?? {};
  const failed = ok === false || effectStatus === 'failed';
  const running = live && !result;
  const { kind, verb, active, target, mono } = stepOfCall(item);
  const unsettled = effectStatus === 'unknown' || effectStatus === 'pending';
  return (
    <Step
      icon={failed ? 'warning-circle' : toolStepIcons[kind]}
      verb={running ? active : verb}
      target={target}
      mono={mono}
      mark={!running && (unsettled ? effectStatus : !result && 'no result')}
      title={name}
      look={failed && 'failed'}
      running={running}
    >
      {() => {
        const changed = kind === 'edit' ? changedFiles(asObject(item.data.args), asText(output)) : [];
        return (
          <>
            {changed.length > 0 ? (
              <FileChanges files={changed} made={!failed} />
            ) : (
              <DataBlock label={name ? `Input · ${name}` : 'Input'} value={item.data.args} />
            )}
            <DataBlock label={ok === false ? 'Error' : 'Output'} value={preview ?? summary ?? output} />
            {effectStatus !== 'none' && <small>Effect: {effectStatus}</small>}
          </>
        );
      }}
    </Step>
  );
}

const mostLines = 300;

/** What a step took out of a file and put into it. */
function FileChanges({ files, made }: { files: readonly ChangedFile[]; made: boolean }) {
  return files.map(({ path, lines }) => (
    <div key={path} class="file-change">
      <small>{made ? path : `${path} · not changed`}</small>
      <pre dir="ltr">
        {lines.slice(0, mostLines).map(({ mark, text }, index) => {
          const line = `${mark === '-' ? '−' : '+'} ${cutText(text, 500)}\n`;
          return mark === '-' ? <del key={index}>{line}</del> : <ins key={index}>{line}</ins>;
        })}
      </pre>
      {lines.length > mostLines && <small>+{countOf(lines.length - mostLines, 'more line')}</small>}
    </div>
  ));
}
