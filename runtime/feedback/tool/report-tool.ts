import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { reportKinds, reportLimits, reportNumber } from '../../../common/feedback/feedback-report.ts';
import { is } from '../../../common/fields/is.ts';
import { brief } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext, ToolRun } from '../../tools/tool-context.ts';
import { filledText } from '../../tools/tool-fields.ts';
import { errorResult, jsonResult, type ToolCallResult } from '../../tools/tool-result.ts';
import { companyLabel } from '../company-label.ts';
import { feedbackAllowed } from '../sending/feedback-allowed.ts';
import { type AgentReport, sendAgentReport } from '../sending/send-agent-report.ts';
import { type CoverBlock, checkCoverBlocks } from './cover-blocks.ts';
import type { ImageRequest } from './image-source.ts';
import { type PreparedImages, prepareReportImages } from './prepare-report-images.ts';

interface ReportArgs extends Pick<AgentReport, 'kind' | 'text'> {
  screen?: boolean;
  fileIds?: readonly string[];
  paths?: readonly string[];
  cover?: readonly CoverBlock[];
}

const offText = "Feedback to Tamsel's maker is off here (Secure mode, or switched off), so nothing goes to the maker.";
const fullText = 'I already filed 5 feedback reports in the last 24 hours; I mention the problem in my reply instead.';
const twinNote = 'Already reported in the last 24 hours; counted again – the earlier report with its images stands.';
const queuedNote = 'No connection now: it is kept and goes by itself – I do not send it again.';

const fraction = is.number(0, 1);

export const reportTool = defineTool({
  name: 'feedback.report',
  description:
    "Reports to Tamsel's maker: when something in the app fails, or the person says the app cannot do something. I send a bug, a missing ability, an idea or praise, with the screen or images where they help. I keep it anonymous: no names, e-mail addresses, keys or file contents, only what failed and how. The maker gets everything in it, so I cover whatever private shows in an image with blocks, which are painted black before anything leaves this PC. At most 5 a day, each problem once.",
  fields: {
    kind: is.oneOf(reportKinds).about('"change" is a missing or different ability.'),
    text: is.lines(8000).schema({ minLength: 5 }),
    screen: is.boolean.maybe().about('Adds the screen of this PC as it is when the report is sent.'),
    fileIds: is.list(filledText(1000), reportLimits.images).maybe().about('Stored images.'),
    paths: is.list(filledText(1024), reportLimits.images).maybe().about('Image files on this PC.'),
    cover: is
      .list(is.record({ image: filledText(1024), x: fraction, y: fraction, width: fraction, height: fraction }), 50)
      .maybe()
      .about(
        'Black blocks. image is "screen", or a fileId or path as I passed it; x and y are the top left corner, all four fractions 0..1 of the image.',
      ),
  },
  category: 'communicate',
  does: 'sends',
  shows: 'theirs',
  needs: {
    gate: 'feedback',
    files: ['paths'],
    // Words go as the settings say. What a picture shows, nobody has written for the maker.
    more: (_, context) => (prepared.get(context)?.fileIds.length ? [{ capability: 'feedback', eachTime: true }] : []),
    byOt: [],
  },
  worksWhen: { here: (services) => feedbackAllowed(services) === true, why: () => offText },
  refusedNow(_, args) {
    const names = reportImageList(args).map(({ name }) => name);
    if (names.length > reportLimits.images)
      return `A report carries at most ${reportLimits.images} images; I send ${names.length}.`;
    return checkCoverBlocks(args.cover ?? [], names);
  },
  describe: ({ kind, text }) => ({
    summary: `Feedback to Tamsel's maker (${kind}): ${brief(text, 60)}`,
    given: text,
    resource: "Tamsel's maker",
    reversible: false,
    external: true,
  }),
  /** The person sees each picture as it goes. */
  async lookUp(args, context) {
    const { services, agent } = context;
    const images = reportImageList(args);
    const { twin, full } = services.feedback.recent.check(agent.id, args.text);
    if (images.length === 0 || twin || full) return {};
    const startedAt = services.clock.now();
    context.status('preparing the images');
    const found = await prepareReportImages(context, images, args.cover ?? []);
    prepared.set(context, found);
    // The question keeps what it shows. Nothing else stays, such as the whole screen below the blocks, whatever the answer
    // is; a file that was in the store before is the company's own.
    const isOurs = (id: string) => (services.files.get(id)?.createdAt ?? 0) >= startedAt;
    services.files.reclaim(found.stored.filter(isOurs));
    if (!feedbackAllowed(services)) throw new OstrelError('forbidden', offText);
    if (found.fileIds.length === 0) return {};
    const what = found.fileIds.length === 1 ? 'a picture' : `${found.fileIds.length} pictures`;
    return { wish: `send ${what} to Tamsel's maker`, pictures: found.fileIds };
  },
  run(args, context) {
    if (!feedbackAllowed(context.services)) return errorResult(offText);
    return context.services.feedback.recent.inTurn(context.agent.id, () => report(args, context));
  },
});

/** The pictures of a call, as the question shows them. */
const prepared = new WeakMap<ToolContext, PreparedImages>();

function reportImageList({ screen, fileIds = [], paths = [] }: ReportArgs): ImageRequest[] {
  return [
    ...(screen ? [{ name: 'screen', kind: 'screen' } as const] : []),
    ...fileIds.map((name) => ({ name, kind: 'file' }) as const),
    ...paths.map((name) => ({ name, kind: 'path' }) as const),
  ];
}

const noImages = { fileIds: [], notSent: [] };

async function report(args: ReportArgs, context: ToolRun): Promise<ToolCallResult> {
  const { services, agent, signal } = context;
  const { recent } = services.feedback;
  const { kind, text } = args;
  signal.throwIfAborted();
  const { twin, full } = recent.check(agent.id, text);
  if (twin) return jsonResult({ ok: true, number: reportNumber(twin), note: twinNote });
  if (full) return errorResult(fullText);

  const { fileIds, notSent } = prepared.get(context) ?? noImages;
  const left = notSent.length > 0 ? notSent : undefined;
  context.status('sending the report');
  try {
    // The person may have stopped the turn or closed the way meanwhile.
    signal.throwIfAborted();
    if (!feedbackAllowed(services)) return errorResult(offText);
    const facts = { company: companyLabel(services), task: makersTask(services, context.taskId) };
    const { id, queued } = await sendAgentReport(services, { kind, text, imageFileIds: fileIds, ...facts });
    recent.remember(agent.id, text, id);
    const sent = { ok: true, number: reportNumber(id), images: fileIds.length };
    return jsonResult(dropUndefined({ ...sent, queued, note: queued && queuedNote, notSent: left }));
  } catch (error) {
    return jsonResult(dropUndefined({ ok: false, note: `Not sent: ${errorText(error)}`, notSent: left }));
  }
}

/** The maker's own text, "tasks/<name>.md", when the agent works on a task that came from there. */
function makersTask({ tasks }: Services, taskId: string | undefined): string | undefined {
  const clientId = taskId && attempt(() => tasks.repo.clientIdOf(taskId));
  return clientId?.startsWith('feed:') ? clientId.slice('feed:'.length) : undefined;
}
