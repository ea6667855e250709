import { asObject, asText } from '../../../../common/json.ts';
import type { RunEntry } from '../run-steps.ts';
import { changedFiles } from './changed-lines.ts';
import { DataBlock } from './data-block.tsx';
import { FileChanges } from './file-changes.tsx';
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
