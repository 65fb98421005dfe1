const field = document.querySelector('textarea');
field.value = localStorage.getItem('notes') ?? '';
field.oninput = () => localStorage.setItem('notes', field.value);
