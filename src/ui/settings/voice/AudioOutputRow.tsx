import { useEffect, useState } from 'react';
import { Button, FIELD_COMPACT, Row } from '../../kit/index.ts';
import { useText } from '../../texts.ts';
import { listOutputDevices, type OutputDevice, playTestTone, type ToneResult } from './audioOutput.ts';

interface AudioOutputRowProps {
  deviceId: string;
  onChange: (deviceId: string) => void;
}

export function AudioOutputRow({ deviceId, onChange }: AudioOutputRowProps) {
  const t = useText();
  const devices = useOutputDevices();
  const [result, setResult] = useState<ToneResult | null>(null);
  const test = async (on: string) => setResult(await playTestTone(on));
  return (
    <Row label={t('settings.audioOutput')}>
      <div className="row wrap">
        <select
          className={`${FIELD_COMPACT} max-w-72`}
          aria-label={t('settings.audioOutput')}
          value={deviceId}
          onChange={({ target }) => {
            onChange(target.value);
            void test(target.value);
          }}
        >
          <option value="">{t('settings.audioOutputDefault')}</option>
          {devices.map((device) => (
            <option key={device.deviceId} value={device.deviceId}>
              {device.label}
            </option>
          ))}
        </select>
        <Button variant="outline" onClick={() => test(deviceId)}>
          {t('settings.audioTest')}
        </Button>
        {result && (
          <span className={result.ok ? 'online' : 'warn'} role="status">
            {result.message}
          </span>
        )}
      </div>
    </Row>
  );
}

/** As the system has them now: headsets come and go. */
const useOutputDevices = (): OutputDevice[] => {
  const [devices, setDevices] = useState<OutputDevice[]>([]);
  useEffect(() => {
    const list = () => void listOutputDevices().then(setDevices, () => {}); // else the system's own remains to choose
    list();
    navigator.mediaDevices?.addEventListener('devicechange', list);
    return () => navigator.mediaDevices?.removeEventListener('devicechange', list);
  }, []);
  return devices;
};
