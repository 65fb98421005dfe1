import { TriangleAlert, X } from 'lucide-react';
import { useState } from 'react';
import { IconButton, useQuery } from '../kit/index.ts';
import { useText } from '../texts.ts';

/** What went wrong at the start, as the main process tells it. */
export function StartNotice() {
  const t = useText();
  const { data: problems } = useQuery('startProblems', () => evu.app.startProblems());
  const [closed, setClosed] = useState<readonly string[]>([]);
  return problems
    ?.filter((problem) => !closed.includes(problem))
    .map((problem) => (
      <div key={problem} className="banner banner-error" role="alert">
        <TriangleAlert className="icon" />
        <p className="grow">{problem}</p>
        <IconButton label={t('common.close')} onClick={() => setClosed([...closed, problem])}>
          <X className="icon" />
        </IconButton>
      </div>
    ));
}
