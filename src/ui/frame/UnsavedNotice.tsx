import { TriangleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useText } from '../texts.ts';

/** Stays until the changes are saved after all. */
export function UnsavedNotice() {
  const t = useText();
  const [unsaved, setUnsaved] = useState(false);
  useEffect(() => evu.events.onUnsaved(setUnsaved), []);
  if (!unsaved) return null;
  return (
    <div className="banner banner-error" role="alert">
      <TriangleAlert className="icon" />
      {t('common.unsaved')}
    </div>
  );
}
