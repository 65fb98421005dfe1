import { TriangleAlert, X } from 'lucide-react';
import { useState } from 'react';
import { IconButton, useQuery } from '../kit/index.ts';
import { useText } from '../texts.ts';

/** Why the web companion that the app was started with cannot connect. */
export function CompanionNotice() {
  const t = useText();
  const { data: problem } = useQuery('companion', () => evu.app.companionProblem());
  const [isClosed, setClosed] = useState(false);
  if (!problem || isClosed) return null;
  return (
    <div className="banner banner-error" role="alert">
      <TriangleAlert className="icon" />
      <p className="grow">{problem}</p>
      <IconButton label={t('common.close')} onClick={() => setClosed(true)}>
        <X className="icon" />
      </IconButton>
    </div>
  );
}
