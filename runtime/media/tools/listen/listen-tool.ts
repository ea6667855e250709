import { attempt } from '../../../../common/attempt.ts';
import { is } from '../../../../common/fields/is.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { listenOptions } from '../../../models/helper-calls/listen-options.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { errorResult } from '../../../tools/tool-result.ts';
import { mediaForTool } from '../../library/tool-media.ts';
import { fileIdField, mediaEffect } from '../tool-basics.ts';
import { hearableHere } from '../transcripts.ts';
import { askListener, listenStoppedText } from './ask-listener.ts';
import { hearLocally } from './hear-locally.ts';
import { listenSpan } from './listen-span.ts';

const seconds = is.number(0, 86_400).maybe();

export const listenTool = defineTool({
  name: 'media.listen',
  description:
    'Listens to a stored recording or video and answers my question about its sound. Without a listening model this PC returns sound tags with times and the transcript; for the words alone I use media.transcribe.',
  fields: {
    fileId: fileIdField.about('A stored file, or a media: reference with a time span.'),
    question: filledText(2000),
    start: seconds.about('Seconds; default 0.'),
    end: seconds.about('Seconds; at most 5 minutes after start, within the first 30 minutes unless the file is a WAV.'),
  },
  category: 'read',
  does: 'reads',
  shows: 'company',
  needs: {},
  describe(args, context) {
    const { services } = context;
    // The summary stands in the agent's own journal, so it names only a file that the agent may hear.
    const found = mediaForTool(context, args.fileId, 'listen to');
    if ('refused' in found) return mediaEffect('Listen to media', args.fileId);
    const { info } = found;
    const summary = `Listen to "${cutText(info.name, 60)}"`;
    const options = attempt(() => listenOptions(services));
    const span = options?.mayPay ? listenSpan(services, info, args) : '';
    if (!options || typeof span === 'string' || !(span.original || hearableHere(services, info).ok)) {
      return reversibleEffect(summary, info.fileId);
    }
    const providers = [...new Set(options.paid.map(({ provider }) => provider))].sort();
    return {
      summary: `${summary} with a pay-per-use model of ${providers.join(' or ')} (about ${listenCostUsd(span.seconds).toFixed(2)} USD)`,
      resource: providers.length === 1 ? providers[0] : undefined,
      reversible: false,
      external: true,
    };
  },
  run(args, context) {
    const { services } = context;
    const found = mediaForTool(context, args.fileId, 'listen to');
    if ('refused' in found) return found.refused;
    const { info } = found;
    if (info.kind !== 'audio' && info.kind !== 'video') {
      return errorResult(
        'Only recordings and videos can be listened to; media.search finds them (kind "audio" or "video"), media.view shows images.',
      );
    }
    const span = listenSpan(services, info, args);
    if (typeof span === 'string') return errorResult(span);
    const question = args.question.trim();
    if (!question) return errorResult('Ask a question about the recording.');

    const options = attempt(() => listenOptions(services));
    if (context.signal.aborted) return errorResult(listenStoppedText);
    if (!options?.models.length) return hearLocally(context, info, span, question, 'no model');
    const { free, mayPay, paid } = options;
    if (!free && !mayPay && paid.length > 0) return hearLocally(context, info, span, question, 'paid use off');
    const check = hearableHere(services, info);
    if (!span.original && !check.ok) return errorResult(check.reason);
    return askListener(context, info, { span, question, estimate: mayPay ? listenCostUsd(span.seconds) : undefined });
  },
});

/** Six cents a minute and one for the call, rounded up to whole cents. */
function listenCostUsd(heardSeconds: number): number {
  return Math.ceil(Math.round(((heardSeconds / 60) * 0.06 + 0.01) * 10_000) / 100) / 100;
}
