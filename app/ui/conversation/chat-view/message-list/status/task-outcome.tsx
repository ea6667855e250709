import { parsePath } from '../../../../../../common/paths/pc-path.ts';
import { lazyView } from '../../../../controls/lazy.tsx';
import type { Line } from '../../../../data/lines/line.ts';
import { linesOf } from '../../../../data/lines/lines-store.ts';
import { useTask } from '../../../../data/tasks/use-task.ts';

const FileBlock = lazyView(async () => (await import('../../../blocks/display/file-block.tsx')).FileBlock);

/**
 * What came of a finished task: its files, and its summary, unless the agent wrote in its room as it finished it: then
 * those words say it. Shorter ones only point at it.
 */
export function TaskOutcome({ line: { authorId, conversationId, meta } }: { line: Line }) {
  const { summary = '', evidence = [], runId } = useTask(conversationId)?.result ?? {};
  const saysIt = (line: Line) =>
    line.authorId === authorId &&
    line.kind === 'text' &&
    (!runId || line.runId === runId) &&
    line.body.length >= summary.length;
  const files = evidence.filter(({ kind, ref = '' }) => kind === 'file' && parsePath(ref));
  return (
    <div class="outcome stack" data-author={authorId} data-pc={meta.pc}>
      {summary && !linesOf(conversationId).some(saysIt) && <p>{summary}</p>}
      {files.map(({ label, ref }) => (
        <FileBlock key={ref} type="file" path={ref} label={label} />
      ))}
    </div>
  );
}
