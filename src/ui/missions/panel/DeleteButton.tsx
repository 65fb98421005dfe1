import { Trash2 } from 'lucide-react';
import { RequestButton, useTwoClicks } from '../../kit/index.ts';
import { deleteMission } from '../../store/missions.ts';
import { useText } from '../../texts.ts';

export function DeleteButton({ missionId }: { missionId: string }) {
  const t = useText();
  const { armed, press, disarm } = useTwoClicks(() => deleteMission(missionId));
  return (
    <RequestButton
      variant={armed ? 'danger' : 'outline'}
      title={t('missions.deleteHint')}
      icon={<Trash2 className="icon icon-12" />}
      request={press}
      onBlur={disarm}
    >
      {armed ? t('missions.deleteConfirm') : t('missions.delete')}
    </RequestButton>
  );
}
