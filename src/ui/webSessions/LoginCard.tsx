/** In a bot's thread: its request that the person signs in, or lets it use an account. */
export function ConnectedLoginCard(_props: { requestId: string }) {
  return null;
}
