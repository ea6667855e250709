// The entry of the worker that `markdown-file.tsx` starts.
import { attempt } from '../../../../../common/attempt.ts';
import { messageMarkdown } from '../../../../../common/markdown/message-markdown.ts';

addEventListener('message', ({ data }: MessageEvent<string>) =>
  postMessage(attempt(() => messageMarkdown.parse(data, { async: false }))),
);
postMessage(null);
