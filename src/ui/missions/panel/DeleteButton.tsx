import { Trash2 } from 'lucide-react';
import { Button, useTwoClicks } from '../../kit/index.ts';
import { deleteMission } from '../../store/missions.ts';
import { useText } from '../../texts.ts';

export function DeleteButton({ missionId }: { missionId: string }) {
  const t = useText();
  const { armed, press, disarm } = useTwoClicks(() => {
    deleteMission(missionId).catch(() => {}); // refused, the mission stays in view
  });
  return (
    <Button variant={armed ? 'danger' : 'outline'} title={t('missions.deleteHint')} onClick={press} onBlur={disarm}>
      <Trash2 className="icon icon-12" />
      {armed ? t('missions.deleteConfirm') : t('missions.delete')}
    </Button>
  );
}
