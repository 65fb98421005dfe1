import type { WindowPushes } from '@halvek/shared/ipc/pushes';
import { TriangleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useText } from '../texts.ts';

/** Stays until everything is saved after all. */
export function UnsavedNotice() {
  const t = useText();
  const [unsaved, setUnsaved] = useState<WindowPushes['state:unsaved']>(false);
  useEffect(() => evu.events.onUnsaved(setUnsaved), []);
  if (!unsaved) return null;
  return (
    <div className="banner banner-error" role="alert">
      <TriangleAlert className="icon" />
      {t(unsaved === 'secrets' ? 'common.unsavedSecrets' : 'common.unsaved')}
    </div>
  );
}
