/** The one key that opens all services of the maker: decisions, voice and the phones' relay. */
export const ACCESS_KEY = 'stand-in-access-key-4711';
