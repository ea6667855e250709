import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Shell } from '../platform/shell.ts';
import { MediaAnalyzer } from './analyzer/media-analyzer.ts';
import { PreviewMaker } from './preview/preview-maker.ts';
import { PdfPrinter } from './print/pdf-printer.ts';

interface Options {
  shell: Pick<Shell, 'openWorkshop'>;
  /** The company's folder. */
  data: string;
  /** The folder of the scripts that the build made for the pages. */
  pageScripts: string;
  log(line: string): void;
}

/** What the desktop does for the runtime in unseen pages: `media` and `printPdf` of its host operations. */
export function createMediaWorkers({ shell, data, pageScripts, log }: Options) {
  const open = (scripts: boolean) => (serve: Parameters<Shell['openWorkshop']>[0]['serve']) =>
    shell.openWorkshop({ serve, scripts });
  const script = (name: string) => () => readFile(join(pageScripts, name), 'utf8');
  const blobsDir = join(data, 'blobs');
  const analyzer = new MediaAnalyzer({ open: open(true), blobsDir, script: script('analyze.js') });
  const previews = new PreviewMaker({
    open: open(true),
    blobsDir,
    dir: join(data, 'previews'),
    script: script('media-preview-page.js'),
    log,
  });
  const printer = new PdfPrinter({ open: open(false) });
  return {
    media: {
      analyze: analyzer.analyze.bind(analyzer),
      audio: analyzer.audio.bind(analyzer),
      image: analyzer.image.bind(analyzer),
      preview: previews.preview.bind(previews),
    },
    printPdf: printer.print.bind(printer),
    dispose() {
      for (const worker of [analyzer, previews, printer]) worker.dispose();
    },
  };
}
