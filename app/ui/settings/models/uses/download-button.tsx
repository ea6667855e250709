import type { SetupAction } from '../../../../../common/records/model-use-entry.ts';
import { Button } from '../../../controls/button.tsx';
import { chooseLocalModel, pullLocalModel } from '../../../data/speech-models.ts';
import { canCall } from '../../../foundation/link/session.ts';
import type { UseFacts } from './use-options.ts';

interface Props {
  action?: SetupAction;
  /** Of the download that runs. */
  percent?: number;
  facts: UseFacts;
}

export function DownloadButton({ action, percent, facts }: Props) {
  const target = action?.kind === 'download-model' ? action.target : undefined;
  if (!target && percent === undefined) return null;
  const installed = facts.speechModels.find((model) => model.id === target && model.installed);
  return (
    <Button
      large
      disabled={percent !== undefined || !canCall('voice.pullLocal')}
      onClick={() => (installed ? chooseLocalModel(installed) : target && pullLocalModel(target))}
    >
      {percent === undefined ? action?.label || 'Download' : `${percent} %`}
    </Button>
  );
}
