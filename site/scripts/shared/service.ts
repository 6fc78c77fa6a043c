/** What the service offers visitors: the number of its chat, and an AI model. Nothing when it can't be asked. */
interface Service {
  whatsapp?: string;
  ai?: boolean;
}

export const service: Promise<Service> = fetch('/api/public/config')
  .then((response) => response.json())
  .catch(() => ({}));
